import { useEffect, useRef, useState } from "react";
import type { BrowserLoginRequest } from "#engine/backend/session/browser-login.ts";
import type { SyncRunResult } from "#engine/backend/sync/sync-engine.ts";
import { getLanguage, pickText } from "#engine/language/language-store.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { syncPendingReasonText } from "#ui/shared/text-formats.ts";
import { useBrowserLoginWait } from "./use-browser-login-wait.ts";

export type AccountActions = ReturnType<typeof useAccountActions>;

type AccountAction = "login" | "switch" | "forget" | "sync" | "signOut";

/** What the user can do with accounts, one thing at a time, and what there is to tell of the last. */
export const useAccountActions = (loginPending: boolean, refresh: () => Promise<unknown>) => {
  const { busy, message, setMessage, run } = useOneAtATime(refresh);
  const wait = useBrowserLoginWait(loginPending);

  // "Sign-in page opened" must not outlast the sign-in: it would hide why that failed.
  useEffect(() => api.events.onAuthResult((result) => setMessage(result.message)), [setMessage]);

  const openBrowser = async (mode: BrowserLoginRequest["mode"]): Promise<string> => {
    wait.start();
    const result = await api.auth.startBrowserLogin(false, getLanguage(), mode).catch((error) => ({
      ok: false,
      message: messageOf(error) || pickText("无法打开登录页", "Unable to open sign-in page"),
    }));
    if (!result.ok) wait.finish();
    return result.message;
  };

  return {
    busy,
    /** For the user to come back from the browser. */
    waiting: wait.waiting,
    /** No other account can be chosen now. */
    occupied: busy !== null || wait.waiting,
    message,
    setMessage,
    signInThroughBrowser: (mode: BrowserLoginRequest["mode"]) => run("login", () => openBrowser(mode)),
    cancelWait: (): void => {
      wait.finish();
      setMessage(null);
    },
    switchTo: (userId: string) =>
      run("switch", async () => {
        await api.auth.switchAccount(userId);
        return null;
      }),
    forget: (userId: string) =>
      run("forget", async () => {
        await api.auth.forgetAccount(userId);
        return pickText("已移除保存的登录，本地数据保留", "Saved sign-in removed; local data retained");
      }),
    syncNow: () => run("sync", async () => syncOutcomeText(await api.sync.now())),
    signOut: () =>
      run("signOut", async () => {
        await api.auth.signOut();
        return pickText("已退出当前账号，本地数据保留", "Signed out; local data retained");
      }),
  };
};

/** Runs work that returns its message, unless some is running already. */
const useOneAtATime = (refresh: () => Promise<unknown>) => {
  const [busy, setBusy] = useState<AccountAction | null>(null);
  const [message, setMessage] = useState<string | null>(null);
  const running = useRef(false);
  const mounted = useRef(false);
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
    };
  }, []);

  const run = async (action: AccountAction, work: () => Promise<string | null>): Promise<void> => {
    if (running.current) return;
    running.current = true;
    setBusy(action);
    setMessage(null);
    try {
      setMessage(await work());
      // After a change of account the interface has started anew.
      if (!mounted.current) return;
      if (action === "signOut") sendInterfaceEvent("mossferry:auth-access-changed");
      await refresh();
    } catch (error) {
      setMessage(messageOf(error));
    } finally {
      running.current = false;
      setBusy(null);
    }
  };
  return { busy, message, setMessage, run };
};

const syncOutcomeText = ({ error, pendingReason }: SyncRunResult): string => {
  if (error) return error;
  if (pendingReason) return syncPendingReasonText(pendingReason, getLanguage());
  // A sync that was not begun or was called off has no error either.
  return pendingReason === null ? pickText("同步完成", "Sync complete") : pickText("等待同步", "Waiting to sync");
};
