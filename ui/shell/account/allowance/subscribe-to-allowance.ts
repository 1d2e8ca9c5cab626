import type { NoUsageServiceError, UsageBudget } from "#engine/backend/access/usage-budget.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";

/** The account's budget, or why there is none. */
export type Allowance = UsageBudget | "unread" | "failed" | "not-deployed";

export interface AllowanceListener {
  onLoading(loading: boolean): void;
  onAllowance(allowance: Allowance): void;
}

const reloadEveryMs = 30_000;

/**
 * Reads the allowance now and whenever it may have changed, one request at a time and none while the app is hidden.
 * After the returned function is called, the listener hears nothing more.
 */
export const subscribeToAllowance = (userId: string, { onLoading, onAllowance }: AllowanceListener): Unsubscribe => {
  const watching = new AbortController();
  const { signal } = watching;
  let loading = false;

  const load = async (): Promise<void> => {
    if (loading || document.hidden) return;
    loading = true;
    onLoading(true);
    const allowance = await readAllowance(userId);
    loading = false;
    if (signal.aborted) return;
    onAllowance(allowance);
    onLoading(false);
  };

  window.addEventListener("focus", load, { signal });
  document.addEventListener("visibilitychange", load, { signal });
  const stops = [api.events.onNodeDone(load), api.events.onNodeError(load)];
  const timer = setInterval(load, reloadEveryMs);
  void load();
  return () => {
    watching.abort();
    for (const stop of stops) stop();
    clearInterval(timer);
  };
};

const readAllowance = async (userId: string): Promise<Allowance> => {
  try {
    const budget = await api.auth.budget();
    return budget.userId === userId ? budget : "failed";
  } catch (error) {
    return isServiceMissing(error) ? "not-deployed" : "failed";
  }
};

const isServiceMissing = (error: unknown): boolean =>
  error instanceof Error && error.name === ("NoUsageServiceError" satisfies NoUsageServiceError["name"]);
