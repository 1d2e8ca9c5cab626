/*
 * Turns what two stores know into at most one status line for an agent session. The agent target
 * tells how the card's computer stands, the app store tells how the card's message was delivered,
 * and `obstacle` reduces both to a sentence or null. A live input notice that belongs to the
 * current draft takes the place of that sentence. A button to connect the computer follows the
 * text when a Codex target is unavailable.
 */
import { pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { usePrepareComputer } from "#ui/agent/requests/use-prepare-computer.ts";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { hasLeft } from "#ui/store/sending/deliver-message.ts";
import { selectedCard } from "../draft/canvas-facts.ts";
import { useIsSending } from "../draft/draft-store.ts";
import { Note } from "../parts/note.tsx";
import { useLiveInputStore } from "./live-input/live-input-store.ts";
import { type AgentTarget, useAgentTarget } from "./target/agent-target.ts";

/** Why the session of the selected card cannot go on now, or what came of the last attempt to speak to it. */
export const SessionStatus = () => {
  // Called for its subscription alone: the texts below come from `pickText` and `translateError`,
  // which are plain functions, so without this hook a change of language would not render them
  // anew.
  useLanguage();
  const target = useAgentTarget((state) => state.target);
  const key = useAppStore(currentDraftKey);
  // A notice left by another draft counts as none, so switching cards cannot show an answer under
  // the wrong one.
  const notice = useLiveInputStore((state) => (state.notice?.key === key ? state.notice : null));
  // The selector yields a string or null, so other changes in the app store cause no render while
  // the sentence stays the same.
  const reason = useAppStore((state) => target && obstacle(state, target));
  const text = notice ? translateError(notice.text) : reason;
  return (
    <>
      {notice?.said && <Note>{notice.said}</Note>}
      {text && <Note role="status">{text}</Note>}
      {target?.engine === "codex" && target.state === "unavailable" && <ConnectButton device={target.device} />}
    </>
  );
};

/**
 * The first match wins, so the order ranks the reasons: a thrown error, then the card's delivery,
 * then the state of its computer. Null means that nothing stands in the way.
 */
const obstacle = (state: AppState, { engine, newSession, state: cardState, error }: AgentTarget): string | null => {
  const delivery = selectedCard(state)?.delivery;
  // A new session has no card whose session could be out of reach, so none of the later checks
  // apply to it.
  if (newSession) return null;
  if (error !== null) return translateError(error);
  if (delivery?.state === "failed") {
    // This must come before the claim that nothing has run, which would be false for a message
    // that may have.
    if (delivery.mayHaveRun) {
      return pickText("发送尚未确认，会话设置暂不可用。", "Delivery is unconfirmed. Session settings are unavailable.");
    }
    return hasLeft(delivery)
      ? pickText("消息没有执行，会话设置暂不可用。", "The message has not run. Session settings are unavailable.")
      : pickText(
          "本条指令尚未提交，请返回原卡片重试。",
          "This command was not submitted. Return to the original card to retry.",
        );
  }
  if (delivery?.state === "sending") {
    return pickText(
      "等待电脑确认发送，确认后加载会话设置…",
      "Waiting for delivery confirmation before loading session settings…",
    );
  }
  // A state of null, before the first answer, falls through to the default and reads as loading.
  switch (cardState) {
    case "ready":
      return null;
    case "signed-out":
      return pickText(
        "请先登录与电脑相同的 Mossferry 账号。",
        "Sign in to the same Mossferry account as your computer.",
      );
    case "ambiguous":
      return pickText("此卡片对应多台在线电脑，暂时无法确定执行位置。", "Multiple online computers own this card.");
    case "unavailable":
      // Claude Code gets the same advice here as when offline, because the button that the other
      // text points to is shown for Codex only.
      if (engine === "claude-code") return claudeOutOfReach();
      return pickText(
        "远程电脑的 Codex 尚未连接，可在下方连接；如需账号登录，请在远程电脑上完成。",
        "Codex is disconnected on the remote computer. Connect below; complete any account sign-in on that remote computer.",
      );
    case "offline":
      if (engine === "claude-code") return claudeOutOfReach();
      return pickText(
        "此会话所在电脑离线。请保持电脑 App 登录并运行。",
        "This conversation’s computer is offline. Keep its app signed in and running.",
      );
    default:
      return pickText("正在读取会话状态…", "Loading session status…");
  }
};

const claudeOutOfReach = (): string =>
  pickText(
    "请保持执行电脑上的 App 登录并运行，并在该电脑连接 Claude Code。",
    "Keep the app signed in and running on the execution computer, and connect Claude Code there.",
  );

const ConnectButton = ({ device }: Pick<AgentTarget, "device">) => {
  const { t } = useLanguage();
  const { prepare, connecting, error } = usePrepareComputer(device);
  const isSending = useIsSending();
  return (
    <>
      <button type="button" className="button button-line" disabled={connecting || isSending} onClick={prepare}>
        {connecting
          ? t("正在连接远程电脑的 Codex…", "Connecting to Codex on the remote computer…")
          : t("连接远程电脑的 Codex", "Connect Codex on the remote computer")}
      </button>
      {error !== null && <NoticeLine tone="red">{translateError(error)}</NoticeLine>}
    </>
  );
};
