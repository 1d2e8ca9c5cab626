import { useEffect, useEffectEvent, useReducer, useRef } from "react";
import { wait } from "#engine/shared/async.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { usePolling } from "#ui/shared/requests/use-polling.ts";
import { initialUpdateState, updateReducer } from "./update-state.ts";

/** A check that ends at once would look as if nothing had happened. */
const shortestCheckMs = 600;
const pollEveryMs = 300;

/** Looks for a new version when it begins, installs it when asked to, and follows an installation that is under way. */
export const useUpdate = () => {
  const [state, tell] = useReducer(updateReducer, initialUpdateState);
  // Known at once, where the state is only known with the next render.
  const running = useRef({ check: false, install: false });

  const check = async (): Promise<void> => {
    if (running.current.check) return;
    running.current.check = true;
    tell({ type: "check-started" });
    const shown = wait(shortestCheckMs);
    try {
      tell({ type: "checked", info: await api.update.check() });
    } catch (error) {
      tell({ type: "told", message: { id: "checkFailed", reason: messageOf(error) } });
    }
    await shown;
    running.current.check = false;
    tell({ type: "check-ended" });
  };

  const install = async (): Promise<void> => {
    if (running.current.install) return;
    running.current.install = true;
    tell({ type: "install-started" });
    try {
      const { action } = await api.update.install();
      tell({ type: "installed", action });
      if (action === "up-to-date") await check();
    } catch (error) {
      tell({ type: "install-failed", error: messageOf(error) });
    } finally {
      running.current.install = false;
    }
  };

  const restart = async (): Promise<void> => {
    tell({ type: "restart-started" });
    try {
      await api.update.finalizeInstall();
    } catch (error) {
      tell({ type: "told", message: { id: "restartFailed", reason: messageOf(error) } });
    }
    tell({ type: "restart-ended" });
  };

  const checkFirst = useEffectEvent(check);
  useEffect(() => void checkFirst(), []);
  usePolling("update", {
    read: () => api.update.progress(),
    onResult: (progress) => tell({ type: "polled", progress, isInstalling: running.current.install }),
    pauseMs: () => pollEveryMs,
  });
  return { state, check, install: state.progress?.phase === "awaiting-restart" ? restart : install };
};
