import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { pickText } from "#engine/language/language-store.ts";
import { installNotificationSoundActivation } from "#engine/notices/notification-sound.ts";
import { requireValue } from "#engine/shared/async.ts";
import { onWindowEvent } from "#engine/shared/window-events.ts";
import { UpdateSectionLoader } from "#ui/canvas/card/parts/update-hint-button.tsx";
import { carryOverAnimations, WaitingScreen } from "../screens/waiting-screen.tsx";
import { WorkspaceShell } from "../workspace/workspace-shell.tsx";
import { clearForAccountSwitch } from "./clear-account.ts";
import { WorkspaceErrorBoundary } from "./workspace-error-boundary.tsx";
import { WorkspaceGate } from "./workspace-gate.tsx";

const loadUpdateSection = () => import("#ui/settings/updates/update-section.tsx");

/**
 * Puts the interface in place of the boot text, once `api` stands. Every account gets a tree of its own: the old one is
 * gone before the store is emptied, and the store is empty before the new one comes.
 */
export const mountInterface = (): void => {
  installNotificationSoundActivation();
  const container = requireValue(document.getElementById("root"), "The page has no root element");
  const root = createRoot(container);
  let mounts = 0;

  const renderApp = (): void => {
    mounts += 1;
    flushSync(() =>
      root.render(
        <WorkspaceErrorBoundary key={mounts}>
          <UpdateSectionLoader value={loadUpdateSection}>
            <WorkspaceGate>
              <WorkspaceShell />
            </WorkspaceGate>
          </UpdateSectionLoader>
        </WorkspaceErrorBoundary>,
      ),
    );
  };

  carryOverAnimations(container);
  document.body.toggleAttribute("data-mounted", true);
  renderApp();
  onWindowEvent("mossferry:workspace-changing", () => {
    flushSync(() => root.render(<WaitingScreen text={pickText("正在切换账号…", "Switching accounts…")} />));
    clearForAccountSwitch();
  });
  onWindowEvent("mossferry:workspace-ready", () => {
    clearForAccountSwitch();
    renderApp();
  });
};
