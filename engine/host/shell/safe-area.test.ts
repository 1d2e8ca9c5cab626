// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Insets, SafeArea } from "#engine/platform/platform.ts";
import { installSafeAreaInsets } from "./safe-area.ts";

const shown = (side: string): string =>
  document.documentElement.style.getPropertyValue(`--mossferry-ios-safe-area-${side}`);

// The answer loses to the report as a whole, not side by side.
test("insets that change while the phone is still answering are not overwritten by its answer", async () => {
  let change = (_insets: Partial<Insets>): void => undefined;
  const safeArea: SafeArea = {
    onInsetsChanged: async (listener) => {
      change = listener;
      return () => undefined;
    },
    getInsets: async () => {
      // The report arrives inside getInsets, so the count of changes goes from 0 to 1 and the
      // answer is dropped, which leaves bottom unset.
      change({ top: 0, left: 47 });
      return { top: 47, left: 0, bottom: 34 };
    },
  };
  await installSafeAreaInsets({ safeArea });
  expect([shown("top"), shown("left"), shown("bottom")]).toEqual(["0px", "47px", ""]);

  // A negative or NaN side keeps its old value, while the valid bottom of the same report still
  // lands.
  change({ top: -1, left: Number.NaN, bottom: 21 });
  expect([shown("top"), shown("left"), shown("bottom")]).toEqual(["0px", "47px", "21px"]);
});
