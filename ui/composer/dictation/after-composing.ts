/** Some input methods hold on to a word for as long as the caret stays there. After this time without a key it is done. */
const restMs = 2_000;

/** Runs tasks in their order, at once or when the word that is being composed is done: a text that changes breaks it off. */
export const createTasksAfterComposing = (signal: AbortSignal) => {
  let isComposing = false;
  let waiting: (() => void)[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  const endAfter = (milliseconds: number): void => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      isComposing = false;
      const tasks = waiting;
      waiting = [];
      for (const task of tasks) task();
    }, milliseconds);
  };
  const compose = (): void => {
    isComposing = true;
    endAfter(restMs);
  };
  document.addEventListener("compositionupdate", compose, { signal });
  // In some browsers the field has the word only after this event.
  document.addEventListener("compositionend", () => endAfter(0), { signal });
  signal.addEventListener("abort", () => clearTimeout(timer));
  return (task: () => void): void => {
    if (isComposing) waiting.push(task);
    else task();
  };
};
