/*
 * Runs AttachmentStore against an in-memory IndexedDB and checks what it keeps, refuses, rolls
 * back and recovers. Each test gets an empty database factory and a new store, so nothing carries
 * over. Tests build their input with picked, act through the store, and then often call
 * storedFiles, which reads the keys from the database directly instead of trusting the store's own
 * answer.
 */
import "fake-indexeddb/auto";
import { beforeEach, expect, test, vi } from "vitest";
import { newId } from "#engine/shared/identifiers.ts";
import type { StoredAttachment } from "#engine/store/records/attachment-record.ts";
import { AttachmentStore, type PickedAttachment } from "./attachment-store.ts";
import { fileOf, jpegFile, jpegFrame, pdfFile, pngFile } from "./testing/sample-files.ts";

let store: AttachmentStore;

beforeEach(() => {
  // Replaced before the store is made, so the store cannot reach a database of an earlier test.
  vi.stubGlobal("indexedDB", new IDBFactory());
  store = new AttachmentStore();
});

const picked = (fields: Partial<PickedAttachment> = {}): PickedAttachment => {
  // The size follows the data unless a test sets it, so overriding data alone keeps the two
  // consistent. The type stays PNG, which is how a case gets bytes that contradict it.
  const data = fields.data ?? pngFile();
  const type = { mediaType: "image/png", kind: "image", source: "memory" } as const;
  return { id: newId(), name: "beach.jpeg", ...type, size: data.length, data, ...fields };
};

const storedFiles = async (): Promise<readonly IDBValidKey[]> => {
  // Opened without a version, so it takes the database as it stands. The object store must exist
  // by then, or the transaction throws.
  const opening = indexedDB.open("mossferry-attachments");
  await new Promise((done) => opening.addEventListener("success", done));
  const keys = opening.result.transaction("files").objectStore("files").getAllKeys();
  await new Promise((done) => keys.addEventListener("success", done));
  return keys.result;
};

test("stores what was picked, and gives it to a model", async () => {
  const photo = picked({ data: pngFile(300, 200) });
  const paper = picked({ name: "paper", mediaType: "application/pdf", kind: "pdf", data: pdfFile(50) });
  const [first, second] = await store.storePicked([photo, paper]);
  // The name ends in .png although .jpeg was picked, because the extension follows the bytes.
  expect(first).toEqual({
    id: photo.id,
    name: "beach.png",
    mediaType: "image/png",
    kind: "image",
    size: 24,
    file: `${photo.id}.png`,
  });
  const note: StoredAttachment = {
    ...paper,
    name: "note.txt",
    mediaType: "text/plain",
    kind: "text",
    size: 3,
    file: `${paper.id}.txt`,
  };
  await store.write(note.file, fileOf(["a\xffb"]));
  // Replaces the bytes written just before. The character takes three bytes in UTF-8, which
  // matches the size of 3 in the record.
  await store.write(note.file, new TextEncoder().encode("水"));
  if (!first || !second) throw new Error("Nothing was stored");
  expect(await store.load([first, second, note])).toEqual([
    { kind: "image", name: "beach.png", mediaType: "image/png", data: photo.data },
    { kind: "pdf", name: "paper.pdf", mediaType: "application/pdf", data: paper.data },
    { kind: "text", name: "note.txt", mediaType: "text/plain", text: "水" },
  ]);
  // An entry that is no proper record must not stop the others from being removed.
  await store.remove([first, note, { file: "../all" }]);
  expect(await storedFiles()).toEqual([second.file]);
});

const sameId = newId();

// Sizes are added up before any bytes are looked at, so two small files that claim 9,000,000 each
// are enough to pass the limit. From the third case on, a good file comes first and is already
// stored when the second is refused, so storePicked has to take it out again.
test.each<[string, readonly PickedAttachment[], string]>([
  ["too many", Array.from({ length: 11 }, () => picked()), "一次最多添加 10 个附件"],
  ["too large together", [picked({ size: 9_000_000 }), picked({ size: 9_000_000 })], "附件合计超过 16MB"],
  ["one id twice", [picked({ id: sameId }), picked({ id: sameId })], "附件标识无效，请移除后重新添加"],
  ["an id that is a path", [picked(), picked({ id: "../x" })], "附件标识无效，请移除后重新添加"],
  [
    "another type",
    [picked(), picked({ data: jpegFile(jpegFrame(2, 2)) })],
    "beach.jpeg:附件信息与实际内容不一致，请重新选择",
  ],
  ["no bytes", [picked(), picked({ data: fileOf([]) })], "beach.jpeg:文件内容为空"],
])("refuses files with %s, and keeps none of them", async (_, files, message) => {
  await expect(store.storePicked(files)).rejects.toThrow(message);
  // Some cases are refused before the first write. This one makes sure that the object store
  // exists when storedFiles looks, and a count of one then shows that no refused file stayed.
  await store.write(`${newId()}.png`, pngFile());
  expect(await storedFiles()).toHaveLength(1);
});

test("never replaces a file by a picked one", async () => {
  const photo = picked();
  await store.storePicked([photo]);
  // The new file is stored first and then rolled back. The photo from the earlier call must
  // survive, since the cleanup covers only what this call stored.
  await expect(store.storePicked([picked(), photo])).rejects.toThrow("附件 ID 冲突，请移除后重新添加");
  expect(await storedFiles()).toEqual([`${photo.id}.png`]);
  await expect(store.write("../x.png", photo.data)).rejects.toThrow("附件文件标识无效");
});

test("says so when the disk is full, and keeps nothing of the message", async () => {
  // Taken before the spy replaces it, so that the first add can still store for real and leave
  // something to roll back when the second one throws.
  const { add } = IDBObjectStore.prototype;
  vi.spyOn(IDBObjectStore.prototype, "add")
    .mockImplementationOnce(function (this: IDBObjectStore, value, key) {
      return add.call(this, value, key);
    })
    .mockImplementationOnce(() => {
      throw new DOMException("", "QuotaExceededError");
    });
  await expect(store.storePicked([picked(), picked()])).rejects.toThrow("存储空间不足，附件未保存");
  expect(await storedFiles()).toEqual([]);
});

test("has a missing or damaged file put back, and says what is wrong when that fails", async () => {
  const [photo] = await store.storePicked([picked()]);
  if (!photo) throw new Error("Nothing was stored");
  const missing = { ...photo, id: newId() };
  // The file name has to carry the new id as well, or the record would still point to the photo's
  // stored bytes.
  const lost = { ...missing, file: `${missing.id}.png` };
  await expect(store.readAvailable(lost)).rejects.toThrow("附件“beach.png”尚未同步到此设备，请联网同步后重试");
  // Bytes are now present but do not fit the record, which gives the message for damage instead of
  // the one for a missing file.
  await store.write(photo.file, jpegFile(jpegFrame(2, 2)));
  expect(await store.has(photo)).toBe(false);
  await expect(store.readAvailable(photo)).rejects.toThrow("附件“beach.png”已损坏，请重新添加");
  // Here the record itself is refused for its size, before its file is read.
  await expect(store.readAvailable({ ...photo, size: 9_000_000 })).rejects.toThrow(
    "附件“beach.png”不受移动端支持，请在原设备处理后重试",
  );

  const recover = vi.fn((record: StoredAttachment) => store.write(record.file, pngFile()));
  store.setMissingRecovery(recover);
  expect(await store.readAvailable(lost)).toEqual(pngFile());
  expect(await store.readAvailable(photo)).toEqual(pngFile());
  // Once for the missing file and once for the damaged one; after each, readAvailable reads the
  // store again.
  expect(recover).toHaveBeenCalledTimes(2);
  expect(await store.has(photo)).toBe(true);
});
