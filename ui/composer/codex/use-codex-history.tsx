/*
 * Offers past Codex sessions of the chosen computer as two pieces, a toolbar button and the dialog
 * that it opens. Whether the dialog is open is kept per canvas, and its code is loaded on demand;
 * if that fails, it closes again. The dialog is keyed by the computer's id and epoch, so a change
 * of either starts it afresh.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { useOpening } from "#ui/agent/dialogs/command-dialog.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { lateCode, OnDemand } from "#ui/store/on-demand.tsx";
import { PastSessionsButton } from "../agent/past-sessions-button.tsx";
import { useAgentTarget } from "../agent/target/agent-target.ts";

const dialogCode = lateCode(() => import("#ui/agent/sessions/codex/codex-sessions-dialog.tsx"));

/** Lets an empty canvas give way to a conversation that began at the chosen computer. */
export const useCodexHistory = (closeOthers: () => void) => {
  const { t } = useLanguage();
  const canvasId = useAppStore(({ currentCanvasId }) => currentCanvasId ?? "");
  const target = useAgentTarget((state) => state.target);
  const { content: isOpen, open, close } = useOpening<true>(canvasId);
  // Null unless a new session is being set up on a computer that reports session history. The
  // button then shows the reason instead, and the dialog is not rendered.
  const device = target?.newSession && target.device?.snapshot.sessionHistory ? target.device : null;
  return {
    toolbar: (
      <PastSessionsButton
        marker="data-codex-session-browser"
        explanation={t(
          "读取执行电脑上已有的 Codex 会话，导入为新画布继续。",
          "Browse existing Codex sessions on the execution computer and import one as a new canvas.",
        )}
        refusal={
          device ? null : t("请选择在线电脑并更新执行电脑的 App", "Select an online computer and update its app")
        }
        onPress={() => {
          // Whatever else is open goes first, so the dialog does not share the place with it.
          closeOthers();
          open(true);
        }}
      />
    ),
    panel: isOpen && device && target?.online && (
      <OnDemand code={dialogCode} onFailure={close}>
        {({ CodexSessionsDialog }) => (
          <CodexSessionsDialog key={`${device.id}/${device.epoch}`} device={device} onClose={close} />
        )}
      </OnDemand>
    ),
  };
};
