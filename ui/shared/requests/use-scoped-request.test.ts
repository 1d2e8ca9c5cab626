// @vitest-environment happy-dom
import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { type ScopedRequest, useScopedRequest } from "./use-scoped-request.ts";

afterEach(cleanup);

/** A component that asks, and what it was told. */
const openPanel = (options?: Parameters<typeof useScopedRequest>[1]) => {
  const told: string[] = [];
  const panel = renderHook(({ scope }) => useScopedRequest(scope, options), { initialProps: { scope: "card 1" } });
  const ask = (name: string, { run }: Pick<ScopedRequest, "run"> = panel.result.current) => {
    const answer = Promise.withResolvers<string>();
    act(
      () =>
        void run(
          () => answer.promise,
          (text) => told.push(text),
        ),
    );
    return {
      succeed: () => act(async () => answer.resolve(name)),
      fail: () => act(async () => answer.reject(new Error(`${name} failed`))),
    };
  };
  const shows = () => ({ busy: panel.result.current.busy, error: panel.result.current.error });
  return { ...panel, told, ask, shows };
};

const idle = { busy: false, error: null };
const busy = { busy: true, error: null };

test.each([
  ["the dialog closes", ({ result }) => result.current.drop(), idle],
  ["another card is chosen", ({ rerender }) => rerender({ scope: "card 2" }), idle],
  ["the screen is left", ({ unmount }) => unmount(), busy],
] satisfies [string, (panel: ReturnType<typeof openPanel>) => void, object][])(
  "once %s, an answer and a failure count for nothing",
  async (_, leave, left) => {
    for (const outcome of ["succeed", "fail"] as const) {
      const panel = openPanel();
      const request = panel.ask("late");
      expect(panel.shows()).toEqual(busy);
      act(() => leave(panel));
      expect([panel.shows(), panel.result.current.isUnderWay()]).toEqual([left, true]);
      await request[outcome]();
      expect([panel.told, panel.shows(), panel.result.current.isUnderWay()]).toEqual([[], left, false]);
    }
  },
);

test("the newer of two requests wins, in whatever order they end", async () => {
  const { told, ask, shows } = openPanel();
  const [older, newer] = [ask("older"), ask("newer")];
  await older.fail();
  expect(shows()).toEqual(busy);
  await newer.succeed();
  expect([told, shows()]).toEqual([["newer"], idle]);
  await ask("third").fail();
  expect(shows()).toEqual({ busy: false, error: "third failed" });
  ask("fourth");
  expect(shows()).toEqual(busy);
});

test("one at a time, a second press asks nothing until the first has its answer or is dropped", async () => {
  const { told, ask, result } = openPanel({ oneAtATime: true });
  const first = ask("first");
  await ask("second").succeed();
  await first.succeed();
  const dropped = ask("dropped");
  act(() => result.current.drop());
  await ask("after").succeed();
  await dropped.succeed();
  expect(told).toEqual(["first", "after"]);
});

test("who asks on behalf of a card that is gone is not heard", async () => {
  const { told, ask, result, rerender, shows } = openPanel();
  const ofFirstCard = result.current;
  rerender({ scope: "card 2" });
  await ask("stale", ofFirstCard).succeed();
  expect([told, shows()]).toEqual([[], idle]);
});

test("a card that was left while it was busy is at rest when one comes back", async () => {
  const { ask, rerender, shows } = openPanel();
  ask("abandoned");
  rerender({ scope: "card 2" });
  rerender({ scope: "card 1" });
  expect(shows()).toEqual(idle);
});
