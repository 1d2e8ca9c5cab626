import { usePolling } from "#ui/shared/requests/use-polling.ts";
import { refreshRemoteActivity } from "#ui/store/streaming/remote-turns.ts";

/** Keeps the store up with what runs on computers, also on canvases that are not open. */
export const useRemoteActivity = (): void =>
  usePolling("activity", { read: refreshRemoteActivity, pauseMs: () => 2_000 });
