/*
 * Drives `createGeneratedFileAccess` with mocked services, to check when a file is transferred,
 * kept, opened and removed. Each call of `open` makes a new access function with its own memory of
 * saved copies, so tests share nothing, while calls within one test build on each other. The
 * mocks' call counts show whether a request reached the computer or was answered from memory.
 */
import { expect, test, vi } from "vitest";
import { mebibyte } from "#engine/shared/bytes.ts";
import type { TransferredFile } from "../commands/command-result.ts";
import type { ReportProgress } from "./file-download.ts";
import type { SavedTransfer } from "./file-saving.ts";
import { createGeneratedFileAccess, type GeneratedFileAction, type GeneratedFileServices } from "./generated-file.ts";

/**
 * The key lies in the folder of "ada", the default owner below. The size is exactly the limit,
 * which is still allowed, and the name is a Windows path that has to be cut to its last part.
 */
const handedOver: TransferredFile = {
  key: "ada/transfers/1/tide.pdf",
  name: "C:\\work\\tide.pdf",
  size: 50 * mebibyte,
  sha256: "a".repeat(64),
};

/**
 * `fields` changes what the computer hands over, and `saved` is the answer of both saving and
 * previewing.
 */
const open = (fields: Partial<TransferredFile> = {}, saved: SavedTransfer = { saved: true, uri: "file:1" }) => {
  const services = {
    owner: vi.fn(async (): Promise<string | null> => "ada"),
    isCodexNode: vi.fn(async (nodeId: string) => ({ card: true, note: false })[nodeId]),
    transfer: vi.fn(async () => ({ ...handedOver, ...fields })),
    save: vi.fn(async (_file: TransferredFile, _onProgress: ReportProgress) => saved),
    preview: vi.fn(async () => saved),
    read: vi.fn(async () => "# Tide"),
    open: vi.fn(async (_uri: string) => undefined),
    remove: vi.fn(async (_key: string) => undefined),
  } satisfies GeneratedFileServices;
  return { ...services, access: createGeneratedFileAccess(services) };
};

test("a saved file is opened from then on without its computer", async () => {
  const { access, transfer, save, open: openFile, remove } = open();
  const onProgress = vi.fn();
  expect(await access("card", "/tide.pdf", "location")).toEqual({ location: "remote" });
  expect(await access("card", "/tide.pdf", "transfer", onProgress)).toEqual({ location: "local", saved: true });
  expect(onProgress.mock.calls.map(([{ phase, percent }]) => `${phase} ${percent}`)).toEqual([
    "preparing 0",
    "preparing 100",
    "downloading 0",
  ]);
  expect(save.mock.calls[0]?.[0].name).toBe("tide.pdf");
  // The copy that was handed over is removed once this device has its own.
  expect(remove.mock.calls).toEqual([[handedOver.key]]);
  // The answer of `save` has no `openAfterSave`, so a plain transfer shows nothing.
  expect(openFile).not.toHaveBeenCalled();
  expect(await access("card", "/tide.pdf", "location")).toEqual({ location: "local" });
  expect(await access("card", "/tide.pdf", "open")).toEqual({ location: "local" });
  // Still one transfer: "open" used the address kept from the save.
  expect([transfer.mock.calls.length, openFile.mock.calls]).toEqual([1, [["file:1"]]]);
});

test("two taps are one request, and a copy that its user deleted is fetched again", async () => {
  const { access, transfer, preview, open: openFile } = open();
  const [first, second] = await Promise.all([access("card", "/a.pdf", "open"), access("card", "/a.pdf", "open")]);
  // The same object, not just an equal one, since the second call joins the request that is still
  // running.
  expect(first).toBe(second);
  expect([transfer, preview, openFile].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 1]);
  // The failed opening forgets the saved copy. That attempt still fails, but the next finds
  // nothing saved and transfers again, which makes two transfers in all.
  openFile.mockRejectedValueOnce(new Error("No such file"));
  await expect(access("card", "/a.pdf", "open")).rejects.toThrow("No such file");
  await access("card", "/a.pdf", "open");
  expect(transfer).toHaveBeenCalledTimes(2);
});

test("Markdown is read, up to 2 MiB", async () => {
  expect(await open({ size: 2 * mebibyte }).access("card", "a.md", "read")).toEqual({
    location: "remote",
    text: "# Tide",
  });
  // One byte over the limit. The size is known only after the hand-over, so the refused copy has
  // to be removed too.
  const tooLarge = open({ size: 2 * mebibyte + 1 });
  await expect(tooLarge.access("card", "a.md", "read")).rejects.toThrow("Markdown preview limit is 2 MB");
  expect(tooLarge.remove).toHaveBeenCalledOnce();
});

// The first two are refused for the path alone, "new" because its card is unknown, and "note"
// because no agent wrote it. All of this happens before the computer is asked for anything.
test.each<[string, string, GeneratedFileAction, string]>([
  ["card", "https://a/b.pdf", "open", "无效的文件路径或操作 / Invalid file path or action"],
  ["card", "a.pdf", "read", "Select a Markdown file"],
  [
    "new",
    "a.pdf",
    "open",
    "会话正在同步，请稍后重试打开文件 / Conversation is syncing; retry opening the file shortly",
  ],
  ["note", "a.pdf", "open", "请选择 Agent 会话中的文件 / Select a file in an Agent conversation"],
])("of %s, %s cannot be asked for to %s", async (nodeId, path, action, message) => {
  const { access, transfer } = open();
  await expect(access(nodeId, path, action)).rejects.toThrow(message);
  expect(transfer).not.toHaveBeenCalled();
});

// The second key begins with the right folder but leads out of it. Neither may be removed, because
// the key could name something that is not part of this transfer.
test.each<[string, Partial<TransferredFile>]>([
  ["another account's folder", { key: "bob/transfers/1/a" }],
  ["a folder above", { key: "ada/transfers/../keys" }],
])("a file from %s is refused and left alone", async (_, fields) => {
  const { access, save, remove } = open(fields);
  await expect(access("card", "a.pdf", "transfer")).rejects.toThrow("Invalid remote file");
  expect([save, remove].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
});

// Here the key is in order and only the size is wrong, so the copy is removed although it was
// refused.
test("a file larger than 50 MiB is refused and removed", async () => {
  const { access, remove } = open({ size: 50 * mebibyte + 1 });
  await expect(access("card", "a.pdf", "transfer")).rejects.toThrow("Invalid remote file");
  expect(remove).toHaveBeenCalledOnce();
});

test("a file of one account is neither saved nor opened for the next", async () => {
  const early = open();
  // The account changes while the computer hands over the file, so the check after the transfer
  // stops the request before the preview.
  early.transfer.mockImplementationOnce(async () => {
    early.owner.mockResolvedValue("bob");
    return handedOver;
  });
  await expect(early.access("card", "a.pdf", "open")).rejects.toThrow("Account changed");
  expect(early.preview).not.toHaveBeenCalled();

  const late = open();
  // Now the change comes during the preview, after that check. The copy is kept and the call
  // succeeds, but the file is not opened.
  late.preview.mockImplementationOnce(async () => {
    late.owner.mockResolvedValue("bob");
    return { saved: true, uri: "file:1" };
  });
  await late.access("card", "a.pdf", "open");
  expect(late.open).not.toHaveBeenCalled();
  // Copies are remembered by owner, card and path, so "bob" does not find the one kept for "ada".
  expect(await late.access("card", "a.pdf", "location")).toEqual({ location: "remote" });
});
