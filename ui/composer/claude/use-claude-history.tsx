/*
 * Opens a browser of the computer's Claude sessions for one of two purposes, which the opening
 * carries as its content. The toolbar button opens it to resume, `chooseExport` to export with the
 * typed arguments. Either way the chosen session is put into the next message; an export then goes
 * on through the function given to `panel`.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { useOpening } from "#ui/agent/dialogs/command-dialog.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { lateCode, OnDemand } from "#ui/store/on-demand.tsx";
import { PastSessionsButton } from "../agent/past-sessions-button.tsx";
import { useAgentTarget } from "../agent/target/agent-target.ts";
import { changeNextMessage } from "./claude-choices.ts";
import { requestClaudeBrowse } from "./claude-requests.ts";

/**
 * The import sits in a function, so the browser's code is not loaded together with this module.
 */
const browserCode = lateCode(() => import("#ui/agent/sessions/claude/claude-session-browser.tsx"));

/** What the chosen session is for: to go on with, or to be exported with the arguments that were typed. */
type Purpose = { readonly name: "resume" } | { readonly name: "export"; readonly typed: string };

/** Lets the next message of an empty canvas go on with a conversation that began at the chosen computer. */
export const useClaudeHistory = () => {
  const { t } = useLanguage();
  const canvasId = useAppStore(({ currentCanvasId }) => currentCanvasId ?? "");
  const target = useAgentTarget((state) => state.target);
  const { content: purpose, open, close } = useOpening<Purpose>(canvasId);
  // Null unless the target is for a new session. That hides the panel and makes the toolbar button
  // show its refusal.
  const device = target?.newSession ? target.device : null;
  return {
    chooseExport: (typed: string) => void open({ name: "export", typed }),
    toolbar: (closeOthers: () => void) => (
      <PastSessionsButton
        marker="data-claude-session-browser"
        explanation={t(
          "读取执行电脑上已有的 Claude 会话，在新画布中继续。",
          "Browse existing Claude sessions on the execution computer and continue in a new canvas.",
        )}
        refusal={
          device?.snapshot.claudeCode?.tools
            ? null
            : t("请选择在线电脑并更新执行电脑的 App", "Select an online computer and update its app")
        }
        onPress={() => {
          closeOthers();
          open({ name: "resume" });
        }}
      />
    ),
    // Going offline hides the browser but does not clear the purpose here. The key joins the
    // device's id and epoch, so a change of either mounts a fresh browser in place of one with
    // outdated contents.
    panel: (exportSession: (typed: string) => void) =>
      purpose &&
      device &&
      target?.online && (
        <OnDemand code={browserCode} onFailure={close}>
          {({ ClaudeSessionBrowser }) => (
            <ClaudeSessionBrowser
              key={`${device.id}/${device.epoch}`}
              purpose={purpose.name}
              browse={requestClaudeBrowse}
              onChoose={(session) => {
                // Stored before the export is started, because `exportSession` receives only the
                // typed arguments and not the session.
                changeNextMessage({ session });
                close();
                if (purpose.name === "export") exportSession(purpose.typed);
              }}
              onClose={close}
            />
          )}
        </OnDemand>
      ),
  };
};
