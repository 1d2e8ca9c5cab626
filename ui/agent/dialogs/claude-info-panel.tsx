/*
 * Opens a dialog for `/context` or `/usage` and shows the text that the computer answers with. The
 * typed argument is checked first, and a bad one throws before any dialog opens. Once mounted, the
 * panel asks at once; the refresh button and the checkbox later go through the same `load`, which
 * ends in a report or an error.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { ClaudeBrowseRequest } from "#engine/remote/commands/claude-commands.ts";
import { readRecord, readText } from "#engine/shared/read-data.ts";
import { WaitBox } from "#ui/shared/panel/wait-box.tsx";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { type CommandDialog, useOpening } from "./command-dialog.ts";
import { closeButton, PanelDialog } from "./panel-dialog.tsx";

export type ClaudeInfoKind = "context" | "usage";

/** Asks the Claude Code side of the computer. The dialog that asks parses the answer. */
export type AskClaude = (
  request: Pick<ClaudeBrowseRequest, "kind" | "all" | "command">,
  signal?: AbortSignal,
) => Promise<unknown>;

interface InfoOpening {
  readonly kind: ClaudeInfoKind;
  readonly all: boolean;
}

/** Shows the reports of Claude Code on its context and on the account's usage. */
export const useClaudeInfoPanel = (
  scopeKey: string,
  ask: AskClaude,
): CommandDialog<[kind: ClaudeInfoKind, typed: string]> => {
  const { content, open, close } = useOpening<InfoOpening>(scopeKey);
  return {
    open: (kind, typed) => {
      const argument = typed.trim();
      // Only `/context` takes an argument, and only this one: ` all ` is trimmed and accepted,
      // while `/usage all` and `/context full` throw below.
      const all = kind === "context" && argument === "all";
      if (argument && !all) {
        throw new Error(kind === "context" ? "Usage: /context [all]" : `/${kind} does not accept arguments here`);
      }
      open({ kind, all });
    },
    panel: content && <ClaudeInfoPanel {...content} ask={ask} onClose={close} />,
  };
};

interface ClaudeInfoPanelProps extends InfoOpening {
  readonly ask: AskClaude;
  readonly onClose: () => void;
}

const ClaudeInfoPanel = ({ kind, ask, onClose, ...opening }: ClaudeInfoPanelProps) => {
  const { t } = useLanguage();
  // The typed argument sets only the starting value; from then on the checkbox decides, and a
  // refresh repeats its current state.
  const [all, setAll] = useState(opening.all);
  const [report, setReport] = useState("");
  const { busy, error, run } = useScopedRequest();

  const load = (withAll: boolean): void => {
    setAll(withAll);
    // Clears the old report at once, so that it does not stand under a changed checkbox or beside
    // an error.
    setReport("");
    void run(async (signal) => {
      // `all` is sent only with `context`; a usage request carries nothing but its kind.
      const answer = await ask(kind === "context" ? { kind, all: withAll } : { kind }, signal);
      // An answer that cannot be read and one without `context` both become the empty text, which
      // the next line turns into an error. Blank text counts as empty too, or the panel would stay
      // bare without a reason.
      const { context = "" } = readAnswer(answer) ?? {};
      if (!context.trim()) throw new Error(nothingReturned);
      return context;
    }, setReport);
  };
  // As an effect event it can use the current props and state while the effect, with no
  // dependencies, asks only on mounting.
  const loadFirst = useEffectEvent(() => load(all));
  useEffect(() => loadFirst(), []);

  return (
    <PanelDialog
      className="info-panel"
      aria-label={`Claude Code /${kind}`}
      title={`Claude Code · /${kind}`}
      initialFocus={closeButton}
      busy={busy}
      onRefresh={() => load(all)}
      tools={
        kind === "context" && (
          <label className="check-row">
            <input type="checkbox" checked={all} disabled={busy} onChange={({ target }) => load(target.checked)} />
            {t("完整明细", "All details")}
          </label>
        )
      }
      progress={
        busy && <WaitBox label={t("正在读取执行电脑的信息…", "Reading information from the execution computer…")} />
      }
      error={error}
      onClose={onClose}
    >
      <div className="panel-body">{report && <pre className="code-block">{report}</pre>}</div>
    </PanelDialog>
  );
};

const readAnswer = readRecord<{ readonly context?: string | undefined }>({}, { context: readText });

const nothingReturned =
  "执行电脑未返回信息，请更新后重试。 / The execution computer returned no information. Update it and retry.";
