import { useCallback, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { messageOf } from "#engine/shared/errors.ts";
import { setBanner } from "#ui/store/app-store.ts";
import { init } from "#ui/store/canvases/canvas-list.ts";
import { reportFailure } from "./report-failure.ts";

export type WorkspaceStart =
  { readonly phase: "loading" | "ready" } | { readonly phase: "failed"; readonly reason: string };

/** Loads the account into the store, and tells what is left to tell of its sign-in. The function tries once more. */
export const useWorkspaceStart = (): readonly [WorkspaceStart, retry: () => void] => {
  const [start, setStart] = useState<WorkspaceStart>({ phase: "loading" });
  const [mounted] = useState(() => new AbortController());

  const load = useCallback(() => {
    setStart({ phase: "loading" });
    init().then(
      // At once, with all that the views do when they mount: the first frame of the workspace is then its final one.
      () => flushSync(() => setStart({ phase: "ready" })),
      (error: unknown) => setStart({ phase: "failed", reason: messageOf(error) }),
    );
    reportSignIn(mounted.signal);
  }, [mounted]);

  useEffect(() => {
    load();
    return () => mounted.abort();
  }, [load, mounted]);

  return [start, load];
};

const reportSignIn = (signal: AbortSignal): void => {
  api.auth.status().catch(reportFailure(signal, "读取登录状态失败", "Failed to read sign-in status"));
  api.auth.consumeResult().then(
    (result) => {
      if (result && !result.ok && !signal.aborted) setBanner(result.message);
    },
    reportFailure(signal, "处理登录结果失败", "Failed to process sign-in result"),
  );
};
