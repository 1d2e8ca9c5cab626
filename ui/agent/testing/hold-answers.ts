import { act } from "@testing-library/react";

/** Stands in for a computer that answers when, and what, the test says. */
export const holdAnswers = <Request>() => {
  const requests: Request[] = [];
  const waiting: PromiseWithResolvers<unknown>[] = [];
  const settle = (end: (request: PromiseWithResolvers<unknown>) => void) =>
    act(async () => {
      const oldest = waiting.shift();
      if (!oldest) throw new Error("Nobody waits for an answer");
      end(oldest);
    });
  return {
    /** All that was asked. */
    requests,
    ask: (request: Request): Promise<unknown> => {
      requests.push(request);
      const held = Promise.withResolvers<unknown>();
      waiting.push(held);
      return held.promise;
    },
    /** Answers the oldest request that still waits. */
    answer: (result: unknown) => settle(({ resolve }) => resolve(result)),
    refuse: (message: string) => settle(({ reject }) => reject(new Error(message))),
  };
};
