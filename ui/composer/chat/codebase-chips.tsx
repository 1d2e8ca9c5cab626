/*
 * Shows a chip for each repository in the app store's active and pending lists, once if it is in
 * both, and nothing when both are empty. Green marks the active ones and sky those still waiting,
 * while red takes the place of either for a repository that is not available. The button of a chip
 * hands the repository's id to removeCodebase, without saying which list it came from.
 */
import type { CodebaseWorkspaceView } from "#engine/context/codebase/codebase-records.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { removeCodebase } from "#ui/store/account/codebases.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import "./codebase-chips.css";

/** The repositories that the canvas uses, then those that go with the next message. */
export const CodebaseChips = () => {
  const active = useAppStore((state) => state.activeCodebases);
  const pending = useAppStore((state) => state.pendingCodebases);
  // While a message is on its way, its repositories may be both.
  const waiting = pending.filter(({ id }) => !active.some((codebase) => codebase.id === id));
  if (active.length + waiting.length === 0) return null;
  return (
    <ul className="composer-attachments">
      {active.map((codebase) => (
        <CodebaseChip key={codebase.id} codebase={codebase} tone="green" />
      ))}
      {waiting.map((codebase) => (
        <CodebaseChip key={codebase.id} codebase={codebase} tone="sky" />
      ))}
    </ul>
  );
};

interface CodebaseChipProps {
  readonly codebase: CodebaseWorkspaceView;
  readonly tone: "green" | "sky";
}

/**
 * The caller's tone tells which list the chip is from, and gives way to red when the repository is
 * unavailable. The button's label carries the name too, so that several chips can be told apart by
 * a screen reader.
 */
const CodebaseChip = ({ codebase: { id, name, source, available }, tone }: CodebaseChipProps) => {
  const { t } = useLanguage();
  const removeTitle = t("移除 Codebase", "Remove codebase");
  return (
    <li className="codebase-chip" data-tone={available ? tone : "red"} title={source}>
      <ActionIcon kind="folder" />
      <span className="codebase-name">{name}</span>
      {!available && <small>{t("不可用", "Unavailable")}</small>}
      <button
        type="button"
        className="icon-button"
        title={removeTitle}
        aria-label={`${removeTitle} ${name}`}
        onClick={() => void removeCodebase(id)}
      >
        <ActionIcon kind="close" />
      </button>
    </li>
  );
};
