import { useCallback, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { pickText } from "#engine/language/language-store.ts";
import { warnActionFailed } from "#engine/shared/attempt-action.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { resumeUnfinishedInput, returnOfUnfinished } from "#ui/composer/return-unfinished.ts";
import { setBanner } from "#ui/store/app-store.ts";
import { init } from "#ui/store/canvases/canvas-list.ts";
import { resumeDeliveries } from "#ui/store/sending/deliver-message.ts";
import { detailPanelCode } from "../panels/detail-panel.tsx";
import { wasDetailOpen } from "../panels/use-detail-panel.ts";
import { reportFailure } from "./report-failure.ts";

export type WorkspaceStart =
  { readonly phase: "loading" | "ready" } | { readonly phase: "failed"; readonly reason: string };

/** Loads the account into the store, and tells what is left to tell of its sign-in. The function tries once more. */
export const useWorkspaceStart = (): readonly [WorkspaceStart, retry: () => void] => {
  const [start, setStart] = useState<WorkspaceStart>({ phase: "loading" });
  const [mounted] = useState(() => new AbortController());

  const load = useCallback(() => {
    setStart({ phase: "loading" });
    const loading = init(() => resumeDeliveries(returnOfUnfinished, resumeUnfinishedInput));
    Promise.all([loading, wasDetailOpen() && detailPanelCode.load().catch(() => undefined)]).then(
      // At once, with all that the views do when they mount: the first frame of the workspace is then its final one.
      () => flushSync(() => setStart({ phase: "ready" })),
      (error: unknown) => setStart({ phase: "failed", reason: messageOf(error) }),
    );
    reportSignIn(mounted.signal);
    reportUpdate(mounted.signal);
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

/** An app that cannot look for updates works on as it is. */
const reportUpdate = (signal: AbortSignal): void => {
  api.update.check().then(
    ({ available, latestVersion }) => {
      if (!available || signal.aborted) return;
      const news = [
        `发现新版本 v${latestVersion}，可在设置中更新`,
        `Version v${latestVersion} is available in Settings`,
      ] as const;
      setBanner(pickText(...news));
    },
    (error: unknown) => warnActionFailed("检查更新", error),
  );
};
