/*
 * Shows the dialog of one Codex command and carries the user's presses to the computer. Reading,
 * pressing a button and confirming a question all end in `sendPanelRequest`, which asks, parses
 * the answer and merges it into `panel`, from which title, list, feedback form and diff are drawn.
 * An action that needs a question waits in `confirmation` as a complete operation until the user
 * decides. One request runs at a time, and `busy` locks the dialog meanwhile.
 */
import { useEffectEvent, useLayoutEffect, useMemo, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import {
  type CodexPanelCommand,
  type CommandPanelRequest,
  mergePanelItems,
} from "#engine/remote/commands/codex-panels.ts";
import { filterPanelItems } from "#engine/remote/commands/filter-panel-items.ts";
import { ConfirmBox } from "#ui/shared/panel/confirm-box.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { leaveText } from "#ui/store/app-store.ts";
import { withId, withoutId } from "#ui/store/immutable-updates.ts";
import { DiffViewer } from "../dialogs/diff/diff-viewer.tsx";
import { GrowingList } from "../dialogs/growing-list.tsx";
import { OperationWaitNotice } from "../dialogs/operation-wait-notice.tsx";
import { PanelDialog } from "../dialogs/panel-dialog.tsx";
import { WebLink } from "../dialogs/panel-links.tsx";
import { PanelSearch } from "../dialogs/panel-search.tsx";
import { type Feedback, FeedbackForm } from "./feedback-form.tsx";
import { PanelActions, PanelItem } from "./panel-item.tsx";
import {
  type CommandPanel,
  type CommandPanelAction,
  type CommandPanelItem,
  parseCommandPanel,
} from "./panel-records.ts";
import { psGuidance } from "./ps-guidance.ts";

/** Asks the computer. The panel that comes back is parsed here. */
export type RunPanel = (request: CommandPanelRequest, signal: AbortSignal) => Promise<unknown>;

export interface PanelOpening {
  readonly command: CodexPanelCommand;
  /** "daily", "weekly" or "cumulative". */
  readonly usageView: string | undefined;
}

interface CodexCommandPanelProps extends PanelOpening {
  readonly runPanel: RunPanel;
  readonly onClose: () => void;
}

/** What a press asks for, with what the user wrote for it. */
type Operation = Omit<CommandPanelAction, "label"> & Pick<CommandPanelRequest, "content" | "includeLogs">;

export const CodexCommandPanel = ({ command, runPanel, onClose, ...opening }: CodexCommandPanelProps) => {
  const { language, t } = useLanguage();
  const { busy, error, run } = useScopedRequest("", { oneAtATime: true });
  const [panel, setPanel] = useState<CommandPanel | null>(null);
  const [usageView, setUsageView] = useState(opening.usageView);
  // Serves the progress notice alone, which names the action and its entry. It starts as the read
  // that opening the dialog sends.
  const [operation, setOperation] = useState<Operation>({ action: "read" });
  const [confirmation, setConfirmation] = useState<Operation | null>(null);
  const [hasUnsentFeedback, setUnsentFeedback] = useState(false);
  const [query, setQuery] = useState("");
  /** They stay open while a search hides them. */
  const [unfoldedIds, setUnfoldedIds] = useState<ReadonlySet<string>>(new Set());

  // Only /mcp folds its entries; those of other commands get null instead.
  const foldOf = (id: string) => {
    const isOpen = unfoldedIds.has(id);
    return { isOpen, toggle: () => setUnfoldedIds(isOpen ? withoutId(unfoldedIds, id) : withId(unfoldedIds, id)) };
  };

  const sendPanelRequest = (wanted: Operation): void => {
    // A /usage request without a target takes the view last read. Opened with "weekly", a refresh
    // sends "weekly"; after a read of "daily", it sends "daily". For other commands a missing
    // target stays undefined.
    const { action, target = command === "usage" ? usageView : undefined, revision, content, includeLogs } = wanted;
    // Noted before the answer comes, so a refresh after a failure asks for the same view.
    if (command === "usage" && action === "read") setUsageView(target);
    setOperation(wanted);
    // The question is settled once its operation starts; left standing, it could be confirmed a
    // second time.
    setConfirmation(null);
    const request = { language, command, action, target, revision, content, includeLogs };
    void run(
      async (signal) => parseCommandPanel(await runPanel(request, signal)),
      (answer) => {
        // Merges into the panel shown when the answer arrives, not the one at the time of the
        // press. An answer with `partialItems` can thus change some entries and leave the rest.
        setPanel((shown) => mergePanelItems(shown, answer));
        // Only an answer clears the mark. After a failed send the text still counts as unsent, and
        // closing goes through `leaveText` with it.
        if (action === "send") setUnsentFeedback(false);
      },
    );
  };
  const read = (): void => sendPanelRequest({ action: "read" });
  // Gives the effect the current `read` without making it a dependency, so a change of language or
  // view does not read again.
  const readFirst = useEffectEvent(read);
  // Before the first frame, which would show an empty list.
  useLayoutEffect(() => readFirst(), []);

  const press = (pressed: CommandPanelAction): void => {
    // These two can be taken back.
    const runsAtOnce = pressed.action === "install" || pressed.action === "uninstall";
    // "install" with the question "Sure?" goes at once, "stop" with "Stop a?" waits, and an action
    // without a question never does.
    if (pressed.confirm && !runsAtOnce) setConfirmation(pressed);
    else sendPanelRequest(pressed);
  };
  const confirmFeedback = ({ kind, text, includeLogs }: Feedback): void => {
    const confirm = includeLogs
      ? t("向 OpenAI 发送反馈和诊断日志？", "Send feedback and diagnostic logs to OpenAI?")
      : t("向 OpenAI 发送此反馈？", "Send this feedback to OpenAI?");
    // Holds the text as it was when the question was put, and the form is disabled until the
    // answer. `confirm` stays here: `sendPanelRequest` picks out the fields that it sends.
    setConfirmation({ action: "send", target: kind, content: text, includeLogs, confirm });
  };

  // Before the first answer `panel` is null, and these defaults stand in for it.
  const { items = noItems, actions = [], title, description, feedback, url, diff } = panel ?? {};
  const found = useMemo(() => filterPanelItems(items, query, describeItem), [items, query]);
  // An empty list means "No items" only after a successful answer; while loading or after a
  // failure nothing is known about it.
  const isIdle = !busy && error === null;
  // A failure of /ps appears among the notices as advice on what to do, and `error` is then null
  // so that it is not shown twice.
  return (
    <PanelDialog
      className={command === "usage" ? "" : "is-searchable"}
      aria-label={`/${command}`}
      title={title || `/${command}`}
      description={description}
      initialFocus=".search-field > input"
      locked={busy}
      busy={busy}
      onRefresh={read}
      search={
        command !== "usage" && (
          <PanelSearch label={t("搜索命令结果", "Search command results")} pauseMs={180} onSearch={setQuery} />
        )
      }
      tools={actions.length > 0 && <PanelActions actions={actions} disabled={busy} onPress={press} />}
      progress={
        busy && (
          <OperationWaitNotice
            command={command}
            action={operation.action}
            target={items.find(({ id }) => id === operation.target)?.title}
          />
        )
      }
      error={command === "ps" ? null : error}
      notices={
        <>
          {command === "ps" && error !== null && <NoticeLine>{psGuidance(error, t)}</NoticeLine>}
          {confirmation && (
            <ConfirmBox
              question={confirmation.confirm ?? ""}
              onConfirm={() => sendPanelRequest(confirmation)}
              onCancel={() => setConfirmation(null)}
            />
          )}
        </>
      }
      unsaved={hasUnsentFeedback}
      onClose={() => leaveText(hasUnsentFeedback, onClose)}
    >
      <div className="panel-body">
        {feedback && (
          <FeedbackForm
            disabled={busy || confirmation !== null}
            onType={() => setUnsentFeedback(true)}
            onSend={confirmFeedback}
          />
        )}
        <WebLink url={url}>{t("打开授权页面，完成后刷新", "Open authorization page, then refresh")}</WebLink>
        {diff && <DiffViewer diff={diff} />}
        <GrowingList
          items={found}
          keyOf={({ id }) => id}
          query={query}
          paused={busy}
          renderItem={(item) => (
            <PanelItem item={item} fold={command === "mcp" ? foldOf(item.id) : null} disabled={busy} onPress={press} />
          )}
        />
        {isIdle && found.length === 0 && !diff && !feedback && (
          <p className="empty-state">
            {query
              ? t(
                  "没有匹配的插件或项目，请修改搜索词或更新目录。",
                  "No matching items. Change the search or refresh the catalog.",
                )
              : t("暂无项目", "No items")}
          </p>
        )}
      </div>
    </PanelDialog>
  );
};

/**
 * One array for all renders, so that the memo over `items` holds while there are none.
 */
const noItems: readonly CommandPanelItem[] = [];
/**
 * These records already have the fields that the search reads, so the item describes itself.
 */
const describeItem = (item: CommandPanelItem): CommandPanelItem => item;
