/*
 * Shows the phase and the source of a repository import while the store holds one, and nothing
 * otherwise. The phase picks a pair of texts, of which the language in use picks one. That text
 * also names the progress bar, which carries no value.
 */
import type { CodebaseImportPhase } from "#engine/context/codebase/codebase-records.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import "./codebase-import-box.css";

/** How far the import of a repository is. */
export const CodebaseImportBox = () => {
  const { t } = useLanguage();
  const shown = useAppStore((state) => state.onlineCodebaseImport);
  if (!shown) return null;
  const text = t(...phaseTexts[shown.progress.phase]);
  const source = formatUrlHostPath(shown.source);
  return (
    <div className="codebase-import">
      <p>{text}</p>
      {source && <small title={source}>{source}</small>}
      <span className="ferry-line" role="progressbar" aria-label={text} />
    </div>
  );
};

const phaseTexts: Readonly<Record<CodebaseImportPhase["phase"], readonly [chinese: string, english: string]>> = {
  connecting: ["正在连接在线仓库…", "Connecting to the online repository…"],
  "checking-snapshot": ["正在检查仓库大小…", "Checking the repository size…"],
  cloning: ["正在下载仓库快照…", "Downloading the repository snapshot…"],
  "checking-readable": ["正在分析可读取源码…", "Analyzing readable source files…"],
  finalizing: ["正在保存 Codebase…", "Saving the codebase…"],
};

/**
 * Leaves out scheme, port and query, and slashes at the end: the path /moss/ferry/ becomes
 * /moss/ferry. An address that cannot be parsed gives "", and its line is then not drawn.
 */
const formatUrlHostPath = (address: string): string => {
  const url = parseUrl(address);
  return url ? url.hostname + url.pathname.replace(/\/+$/, "") : "";
};
