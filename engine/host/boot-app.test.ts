// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createBrowserPlatform } from "#engine/platform/browser-platform.ts";
import { bootApp } from "./boot-app.ts";

test("a phone that does not tell its insets starts all the same", async () => {
  const failure = new Error("no bridge");
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const safeArea = { onInsetsChanged: () => Promise.reject(failure), getInsets: () => Promise.reject(failure) };
  await bootApp({ ...createBrowserPlatform(), safeArea });
  expect(warn.mock.calls).toEqual([["Could not read native safe area", failure]]);
});
