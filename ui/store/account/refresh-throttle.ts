/** Runs the task, unless it is running already or, without force, was begun a short while ago. */
export type RefreshThrottle = (task: () => Promise<void>, force?: boolean) => Promise<void>;

export const providerModelRefreshInterval = 3 * 60 * 60 * 1_000;

export const createRefreshThrottle = (): RefreshThrottle => {
  let run: Promise<void> | null = null;
  let startedAt = Number.NEGATIVE_INFINITY;
  return (task, force = false) => {
    if (run) return run;
    if (!force && Date.now() - startedAt < providerModelRefreshInterval) return Promise.resolve();
    startedAt = Date.now();
    run = Promise.resolve()
      .then(task)
      .finally(() => {
        run = null;
      });
    return run;
  };
};
