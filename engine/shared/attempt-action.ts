/** Logs a failure that nobody is shown: the app goes on without the action. */
export const warnActionFailed = (action: string, error: unknown): void => {
  console.warn(`${action}失败`, error);
};

/** Runs an action that the app can do without: a failure is only logged. */
export const attemptAction = async (action: string, run: () => unknown): Promise<void> => {
  try {
    await run();
  } catch (error) {
    warnActionFailed(action, error);
  }
};
