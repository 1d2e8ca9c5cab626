// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { appStore } from "#ui/store/app-store.ts";
import { GeneratedImage } from "./generated-image.tsx";
import { resetImageCache } from "./generated-image-cache.ts";
import { createImageRegistry, ImageRegistryContext } from "./image-registry.ts";

setLanguage("en");
const readGeneratedImage = vi.fn<(nodeId: string, path: string) => Promise<string | null>>();
const image = "data:image/png;base64,iVBORw0KGgo=";

// The cache outlives a test, so without the reset a picture from an earlier one would be there at
// once and spoil the counts of calls.
beforeEach(() => {
  vi.useFakeTimers();
  const generatedFile = async () => ({ location: "remote" });
  vi.stubGlobal("api", { codex: { readGeneratedImage, generatedFile } });
  resetImageCache();
  readGeneratedImage.mockReset().mockResolvedValue(image);
});
afterEach(() => {
  // Unmounting comes first, so that the effects clear their timers while the fake clock is still
  // in place.
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * All pictures share one registry, as in one answer. Without a registry none would count as a
 * duplicate.
 */
const showPictures = (...sources: readonly string[]) =>
  render(
    <ImageRegistryContext value={createImageRegistry()}>
      {sources.map((source) => (
        <GeneratedImage key={source} nodeId="card" source={source} alt="" />
      ))}
    </ImageRegistryContext>,
  );
/**
 * Moves the fake clock and lets promises settle inside act, so React has applied the new state
 * afterwards. Zero milliseconds are enough for a load to end.
 */
const pass = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));
const pictures = () => document.querySelectorAll("img");

test("a picture that does not come is asked for three more times, and again by hand", async () => {
  readGeneratedImage.mockRejectedValue(new Error("电脑离线 / The computer is offline"));
  showPictures("/tide.png");
  const askedAfter = async (milliseconds: number): Promise<number> => {
    await pass(milliseconds);
    return readGeneratedImage.mock.calls.length;
  };
  await pass(0);
  // The pauses are 2, 4 and 8 seconds, each counted from the failure before. One millisecond short
  // of the first there is still a single call.
  expect([await askedAfter(1_999), await askedAfter(1), await askedAfter(4_000), await askedAfter(8_000)]).toEqual([
    1, 2, 3, 4,
  ]);
  expect(await askedAfter(60_000)).toBe(4);
  expect(document.body.textContent).toBe("tide.png · The computer is offline · Image unavailable · Retry");

  // Retrying by hand starts a load at once, without a pause, so no time has to pass.
  readGeneratedImage.mockResolvedValue(image);
  fireEvent.click(screen.getByRole("button", { name: /Retry/ }));
  await pass(0);
  expect(pictures()).toHaveLength(1);
});

test("a picture that the page cannot draw is not fetched for ever", async () => {
  showPictures("/tide.png");
  // Each error drops the picture and begins the next pause, and ten seconds outlast the longest. A
  // load that succeeds does not set the count of retries back, so six rounds make one call and
  // three retries.
  for (let tries = 0; tries < 6; tries += 1) {
    await pass(0);
    for (const picture of pictures()) fireEvent.error(picture);
    await pass(10_000);
  }
  expect(readGeneratedImage).toHaveBeenCalledTimes(4);
});

test("the same picture under two paths is shown once", async () => {
  // Both paths are read, as they have separate cache keys. Only the equal contents show that the
  // second is a duplicate.
  showPictures("/tide.png", "/copy.png");
  await pass(0);
  expect(pictures()).toHaveLength(1);
});

test("the end of a turn has its pictures read anew, and one that was there stays", async () => {
  const card = toNodeView(sampleNode({ id: "card" }));
  appStore.setState({ nodes: new Map([["card", { ...card, status: "streaming" }]]) });
  showPictures("/tide.png");
  await pass(0);
  readGeneratedImage.mockRejectedValue(new Error("Offline"));
  // The status is part of the cache key, so the change causes a second read. That one fails, and
  // the hook keeps the picture it had.
  act(() => appStore.setState({ nodes: new Map([["card", { ...card, status: "done" }]]) }));
  await pass(0);
  expect([readGeneratedImage.mock.calls.length, pictures().length]).toEqual([2, 1]);
});
