/*
 * Puts the workspace on screen according to how far its start has come: a waiting screen, a
 * failure with a retry, or the frame. The hooks run in each phase, so events are subscribed to and
 * the appearance is set while the account still loads.
 */
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { WorkspaceFrame } from "../frame/workspace-frame.tsx";
import { FailureScreen } from "../screens/failure-screen.tsx";
import { WaitingScreen } from "../screens/waiting-screen.tsx";
import { useAccountAppearance } from "./use-account-appearance.ts";
import { useEngineEvents } from "./use-engine-events.ts";
import { useModelRefresh } from "./use-model-refresh.ts";
import { useWorkspaceStart } from "./use-workspace-start.ts";

/** What a signed-in user sees. It fills the store from the account on screen, and keeps it filled. */
export const WorkspaceShell = () => {
  const { t } = useLanguage();
  const [start, retry] = useWorkspaceStart();
  useEngineEvents(start.phase === "ready");
  useAccountAppearance();
  useModelRefresh();

  // `retry` sets the phase back to loading, so the waiting screen replaces the failure until the
  // new attempt ends.
  switch (start.phase) {
    case "loading":
      return <WaitingScreen text={t("正在恢复画布…", "Restoring your canvas…")} />;
    case "failed":
      return (
        <FailureScreen
          title={t("暂时无法恢复画布，请重试", "Could not restore your canvas. Please retry.")}
          reason={translateError(start.reason)}
          action={t("重试", "Retry")}
          onAction={retry}
        />
      );
    case "ready":
      return <WorkspaceFrame />;
  }
};
