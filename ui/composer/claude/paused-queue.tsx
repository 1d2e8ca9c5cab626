/*
 * Shows a notice with a resume button while the selected card is not streaming and its target
 * still lists a waiting message. The button asks the host to resume the queue from this card, then
 * hands the resumed turn's id and the first waiting text to the app's stream handling. A failed
 * request appears in a second, red line.
 */
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { adoptResumedTurn } from "#ui/store/streaming/remote-turns.ts";
import { useLiveInputStore } from "../agent/live-input/live-input-store.ts";
import { useAgentTarget } from "../agent/target/agent-target.ts";
import { isSelectedStreaming } from "../draft/canvas-facts.ts";

/** After a stop, what still waits for the turn's end does so until the user lets it go on. */
export const PausedQueue = () => {
  const { t } = useLanguage();
  const nodeId = useAppStore((state) => state.selectedNodeId);
  const isStreaming = useAppStore(isSelectedStreaming);
  const removedIds = useLiveInputStore((state) => state.removedIds);
  // Steering entries are passed over, and so are those removed here that the target may still
  // list. Of a steering entry, a removed one and a queued one, the third is found.
  const next = useAgentTarget(({ target }) =>
    target?.waiting.find(({ id, mode }) => mode !== "steer" && !removedIds.has(id)),
  );
  // A missing device or a missing field counts as unable. The notice then stays, with its button
  // disabled and the reason in its title.
  const canResume = useAgentTarget(
    ({ target }) => target?.state === "ready" && target.device?.snapshot.claudeCode?.resumeQueue === true,
  );
  const isChanging = useLiveInputStore(({ busy }) => busy !== null);
  const request = useScopedRequest(nodeId ?? "", { oneAtATime: true });
  // Stands after all hooks, since React needs them called in the same order at each render.
  if (nodeId === null || isStreaming || !next) return null;
  const resume = () =>
    request.run(
      () => api.claudeCode.resumeQueue(nodeId),
      (resumed) => adoptResumedTurn(nodeId, resumed.nodeId, next.text),
    );
  const button = (
    <button
      type="button"
      className="button"
      title={
        canResume
          ? t("从这个方框继续，依次发送排队消息", "Continue from this card and send the queued messages in order")
          : t("请更新执行电脑的 App 以继续发送暂停的消息。", "Update the computer app to resume paused messages.")
      }
      disabled={request.busy || isChanging || !canResume}
      onClick={() => void resume()}
    >
      {request.busy ? t("正在继续…", "Resuming…") : t("继续发送", "Resume sending")}
    </button>
  );
  return (
    <>
      <NoticeLine button={button}>
        {t("上一轮已停止，以下排队消息已暂停。", "The turn stopped; these queued messages are paused.")}
      </NoticeLine>
      {request.error !== null && <NoticeLine tone="red">{translateError(request.error)}</NoticeLine>}
    </>
  );
};
