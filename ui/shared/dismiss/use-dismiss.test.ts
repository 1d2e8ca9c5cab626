// @vitest-environment happy-dom
import { cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { useDismiss } from "./use-dismiss.ts";

afterEach(cleanup);

test("the newest view is asked first, however often an older one renders, and may pass the press on", () => {
  const asked: string[] = [];
  const view = (name: string, answer?: boolean) =>
    renderHook(
      (props) =>
        useDismiss(props.active, () => {
          asked.push(props.name);
          return answer;
        }),
      { initialProps: { name, active: true } },
    );
  const press = () => sendWindowEvent("mossferry:platform-back", { handled: false });
  view("oldest");
  const older = view("older");
  const newest = view("newest", false);

  older.rerender({ name: "older, changed", active: true });
  press();
  newest.unmount();
  older.rerender({ name: "older", active: false });
  press();
  expect(asked).toEqual(["newest", "older, changed", "oldest"]);
});
