// @vitest-environment happy-dom
import "fake-indexeddb/auto";
import { expect, test, vi } from "vitest";
import { createBrowserPlatform } from "#engine/platform/browser-platform.ts";
import { bootApp } from "./boot-app.ts";

test("the interface finds the engine ready, in a plain browser and without a sign-in", async () => {
  // A phone that does not tell its insets starts all the same.
  const failure = new Error("no bridge");
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const safeArea = { onInsetsChanged: () => Promise.reject(failure), getInsets: () => Promise.reject(failure) };
  // Creates a canvas the moment the interface loads, so an engine that was not ready would make
  // the boot fail.
  const loadInterface = vi.fn(async () => api.canvas.create("Notes"));
  await bootApp({ ...createBrowserPlatform(), safeArea }, loadInterface);
  expect(await loadInterface.mock.results[0]?.value).toMatchObject({ title: "Notes" });
  // Exactly one warning, though both functions of the safe area reject: the failure is reported
  // and the boot goes on.
  expect(warn.mock.calls).toEqual([["Could not read native safe area", failure]]);
});
