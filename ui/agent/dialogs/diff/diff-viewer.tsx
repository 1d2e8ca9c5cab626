/*
 * Shows a comparison as a summary, a file list and the current file. The state is kept here:
 * chosen path, filter and line wrapping. Each render derives the visible files and the current one
 * from it, passes them down, and gets changes back through the callbacks of the list and the file
 * view. The summary counts all files that were sent, whatever the filter hides.
 */
import { useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import type { DiffData } from "./diff-data.ts";
import { DiffFileList } from "./diff-file-list.tsx";
import { DiffFileView } from "./diff-file-view.tsx";
import "./diff-viewer.css";

/** Shows what has changed since the latest commit, file by file. */
export const DiffViewer = ({ diff }: { readonly diff: DiffData }) => {
  const { t } = useLanguage();
  // A path and not a file, so the choice can outlast a filter that hides it. Empty until the first
  // click.
  const [selectedPath, setSelectedPath] = useState("");
  const [filter, setFilter] = useState("");
  const [wrapped, setWrapped] = useState(false);
  const { totalFiles, files } = diff;
  // The total decides here, not the length of the list. The hooks stand above this return because
  // React needs the same ones on every render.
  if (totalFiles === 0) {
    return (
      <p className="empty-state">
        <b>{t("没有未提交的改动", "No uncommitted changes")}</b>
        {t("当前文件与最近一次提交一致。", "Your files match the latest commit.")}
      </p>
    );
  }
  // Both sides are lowercased, so "TIDES" finds "src/Tides.py". An empty filter matches every
  // path.
  const visible = files.filter(({ path }) => path.toLowerCase().includes(filter.toLowerCase()));
  // Falls back to the first match without touching the choice, which returns once the filter lets
  // it through. Undefined only when nothing matches.
  const current = visible.find(({ path }) => path === selectedPath) ?? visible[0];
  return (
    <>
      <DiffSummary {...diff} />
      {totalFiles > files.length && (
        <NoticeLine>
          {t(`文件较多，仅预览前 ${files.length} 个文件。`, `Showing the first ${files.length} files.`)}
        </NoticeLine>
      )}
      <div className="diff-panes">
        <DiffFileList
          files={visible}
          current={current}
          filter={filter}
          onFilter={setFilter}
          onSelect={setSelectedPath}
        />
        {current ? (
          <DiffFileView key={current.path} file={current} wrapped={wrapped} onWrap={setWrapped} />
        ) : (
          <p className="diff-detail empty-state">{t("没有匹配的文件", "No matching files")}</p>
        )}
      </div>
    </>
  );
};

const DiffSummary = ({ totalFiles, files }: DiffData) => {
  const { t } = useLanguage();
  const [additions, deletions] = [sumOf(files, "additions"), sumOf(files, "deletions")];
  // A total of 120 with three files sent makes the sums partial, and so does one file that was cut
  // short or could not be read.
  const isPartial = totalFiles > files.length || files.some(({ truncated, error }) => truncated || error);
  return (
    <>
      <p className="diff-summary">
        <b>{t(`${totalFiles} 个文件有改动`, `${totalFiles} changed files`)}</b>
        <span className="diff-added">{t(`+${additions} 行新增`, `+${additions} lines added`)}</span>
        <span className="diff-removed">{t(`−${deletions} 行删除`, `−${deletions} lines removed`)}</span>
        {isPartial && <small>{t("统计仅包含已加载的内容", "Counts include loaded content only")}</small>}
      </p>
      <p className="panel-note">
        {t(
          "与最近一次 Git 提交比较，包含已暂存、未暂存及新文件；这不是本次对话专属的改动。",
          "Compared with the latest Git commit, including staged, unstaged and new files. Changes may come from outside this conversation.",
        )}
      </p>
    </>
  );
};

/**
 * Starts from zero, so an empty list gives 0 and not an error.
 */
const sumOf = (files: DiffData["files"], count: "additions" | "deletions"): number =>
  files.reduce((sum, file) => sum + file[count], 0);
