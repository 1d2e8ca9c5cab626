/*
 * Renders what the last answered command of a panel brought, apart from the list itself.
 * `AnswerNotices` shows progress, an approval and, if there is a list, the text; `AnswerParts`
 * shows the other parts and takes the text if there is no list, so it appears in just one of the
 * two.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { WaitBox } from "#ui/shared/panel/wait-box.tsx";
import { DiffViewer } from "../../dialogs/diff/diff-viewer.tsx";
import { PanelLinks } from "../../dialogs/panel-links.tsx";
import type { ClaudeCommandResult } from "../panel-records.ts";
import { InstallApproval } from "../plugins/install-approval.tsx";
import type { ClaudePanel } from "../use-claude-panel.ts";
import { ExportButtons } from "./export-buttons.tsx";
import { MemoryEditor } from "./memory-editor.tsx";
import { SignInBlock } from "./sign-in-block.tsx";
import { UsageReport } from "./usage-report.tsx";

/** What came of the last press. It stands above the list, because the press may have been far down in it. */
export const AnswerNotices = (panel: ClaudePanel) => {
  const { t } = useLanguage();
  // A missing `items` counts as an empty list, here and in `AnswerParts`; the two must agree, or
  // the text would show twice or not at all.
  const { items = [], text, approval, running } = panel.answered.result;
  return (
    <>
      {running && (
        <WaitBox
          label={t(
            "正在生成，关闭窗口后仍可重新打开查看。",
            "Generating. You can close and reopen this panel to check progress.",
          )}
        />
      )}
      {approval && <InstallApproval {...panel} approval={approval} />}
      {items.length > 0 && <AnswerText text={text} />}
    </>
  );
};

/**
 * A missing or empty text is returned as it is, and React draws nothing for it.
 */
const AnswerText = ({ text }: Pick<ClaudeCommandResult, "text">) => text && <pre className="code-block">{text}</pre>;

/** All that an answer can hold besides a list, in whatever panel it comes. */
export const AnswerParts = (panel: ClaudePanel) => {
  const { t } = useLanguage();
  const { command, result } = panel.answered;
  const { items = [], text, revision, content, loginId, diff, links = [], reportHtml } = result;
  // "No entries." waits until the panel is no longer busy, and an `apply` never shows it, as its
  // answer may well be empty. `revision` and `content` are compared with undefined, so an empty
  // memory file can still be edited and an empty conversation exported. The keys mount the editor
  // anew for another target and the sign-in block for another `loginId`, so nothing they hold is
  // carried over.
  return (
    <>
      {!panel.busy && isEmpty(result) && command.action !== "apply" && (
        <p className="empty-state">{t("没有条目。", "No entries.")}</p>
      )}
      {command.name === "memory" && revision !== undefined && <MemoryEditor key={command.target} {...panel} />}
      {command.name === "export" && content !== undefined && <ExportButtons {...panel} content={content} />}
      {loginId && <SignInBlock key={loginId} {...panel} />}
      {diff && <DiffViewer diff={diff} />}
      <PanelLinks links={links} />
      {reportHtml && <UsageReport html={reportHtml} />}
      {items.length === 0 && <AnswerText text={text} />}
    </>
  );
};

/** There is neither a list nor anything that stands in its place. */
const isEmpty = ({ items = [], ...others }: ClaudeCommandResult): boolean =>
  items.length === 0 &&
  [others.text, others.content, others.choices, others.operationId, others.diff, others.reportHtml].every(
    (part) => part === undefined,
  );
