// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { FileDriver, WebViewHttp } from "#engine/platform/platform.ts";
import { sha256Hex } from "#engine/shared/bytes.ts";
import { openDownloadedFile, previewTransferredFile, saveTransferredFile } from "./file-saving.ts";

const content = new TextEncoder().encode("Hello");
/**
 * The size counts bytes, 5 for "Hello", and the digest is of the same content that `http` serves,
 * so the checks pass unless a test changes a field.
 */
const file = { key: "k", name: "a.txt", size: content.length, sha256: await sha256Hex(content) };
const url = "https://backend/signed";

const http: WebViewHttp = {
  webViewFetch: async () => new Response(content),
  webViewXhr: null,
  interceptedTarget: () => null,
};

test("Android fetches the file by itself, and its progress reaches who asked", async () => {
  // Holds the listener once `onProgress` has been called; until then a report goes nowhere.
  let report: (event: Readonly<Record<string, unknown>>) => void = () => undefined;
  const stopListening = vi.fn();
  const transfers: NonNullable<FileDriver["transfers"]> = {
    save: async ({ requestId, ...request }) => {
      // `requestId` is new for each transfer, so it is taken out before the comparison.
      expect(request).toEqual({ url, name: "a.txt", size: 5, sha256: file.sha256 });
      // Belongs to another transfer, so its 9 percent must not reach the caller; only the 40 below
      // does.
      report({ requestId: "another", phase: "downloading", percent: 9 });
      report({ requestId, phase: "downloading", percent: 40 });
      return { saved: true, uri: "content:1" };
    },
    // A preview that fails shows that the listener is removed after an error as well.
    preview: () => Promise.reject(new Error("Download failed")),
    onProgress: async (listener) => {
      report = listener;
      return stopListening;
    },
  };
  const phone = { http, files: { transfers, openAttachment: vi.fn(), open: vi.fn() } };
  const onProgress = vi.fn();
  expect(await saveTransferredFile(phone, file, url, onProgress)).toEqual({ saved: true, uri: "content:1" });
  expect(onProgress.mock.calls).toMatchObject([[{ phase: "downloading", percent: 40 }]]);
  await expect(previewTransferredFile(phone, file, url)).rejects.toThrow("Download failed");
  // Once for the save that worked and once for the preview that failed.
  expect(stopListening).toHaveBeenCalledTimes(2);
});

test("an iPhone gets the checked bytes, and opens the file once it is saved", async () => {
  const openAttachment = vi.fn(async () => ({ uri: "file:1" }));
  // With `transfers` null, the page downloads and checks the bytes itself, then gives them to
  // `openAttachment`.
  const phone = { http, files: { transfers: null, openAttachment, open: vi.fn() } };
  // Only saving asks for the file to be opened afterwards; the preview below gives the same answer
  // without `openAfterSave`.
  expect(await saveTransferredFile(phone, file, url)).toEqual({ saved: true, openAfterSave: true, uri: "file:1" });
  expect(await previewTransferredFile(phone, file, url)).toEqual({ saved: true, uri: "file:1" });
  expect(openAttachment.mock.calls[0]).toEqual([{ name: "a.txt", data: btoa("Hello"), open: false }]);
  // The size still fits, so the download succeeds and the digest alone stops it. The count of 2
  // below shows that the changed file was not handed over.
  const changed = { ...file, sha256: "0".repeat(64) };
  await expect(saveTransferredFile(phone, changed, url)).rejects.toThrow("File checksum mismatch");
  expect(openAttachment).toHaveBeenCalledTimes(2);
});

test("a browser downloads the file, and has nothing to open later", async () => {
  // Replaced so that nothing is really downloaded. The mock's contexts are the anchors it was
  // called on, which reveals the file name.
  const click = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(() => undefined);
  const browser = { http, files: null };
  expect(await saveTransferredFile(browser, file, url)).toEqual({ saved: true });
  expect(click.mock.contexts).toMatchObject([{ download: "a.txt" }]);
  // Without `files` the address is not even looked at.
  await expect(openDownloadedFile(browser, "file:1")).rejects.toThrow(
    "请从下载目录打开文件 / Open the file from Downloads",
  );
});
