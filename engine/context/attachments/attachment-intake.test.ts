/*
 * Feeds generated files to the ways into a message (picking, dropping, pasting) and looks at both
 * halves of the result, the files taken and the messages about the rest. Nothing here is expected
 * to throw: a bad item costs its own place and leaves a message, while the others go on. `summary`
 * reduces files to name and kind, so that whole results can be compared. The limits differ between
 * a chat, with 16 MiB in total, and an agent, with 50 MiB.
 */
import { expect, test } from "vitest";
import {
  type AttachmentIntake,
  collectPickedFiles,
  prepareClipboardImages,
  prepareDroppedFiles,
  runAttachmentPicker,
} from "./attachment-intake.ts";
import type { PickerKind } from "./file-picker.ts";
import { fileOf, jpegFile, jpegFrame, pdfFile, pngFile } from "./testing/sample-files.ts";

const mebibyte = 1_048_576;
const png = (name: string): File => new File([pngFile()], name, { type: "image/png" });
const jpeg = jpegFile(jpegFrame(2, 2));

const summary = ({ files, errors }: AttachmentIntake) => ({
  names: files.map(({ name, kind }) => `${name} ${kind}`),
  errors,
});

test("each bad file leaves a message, and the good ones stay", async () => {
  const files = [
    png("a\\b\\photo"),
    new File([pdfFile(9 * mebibyte)], "one.pdf"),
    new File([pdfFile(9 * mebibyte)], "two.pdf"),
    new File([pngFile(2, 2, 9 * mebibyte)], "large.png"),
    new File([], "empty.png"),
    png(""),
  ];
  // The first PDF takes 9 of 16 MiB, so neither of the other large files fits after it. What is
  // refused does not use up room, and the last small image is still taken. Having no name, it is
  // called after its place among the six files.
  expect(summary(await collectPickedFiles(files, null))).toEqual({
    names: ["photo.png image", "one.pdf pdf", "附件 6.png image"],
    errors: ["two.pdf:附件合计超过 16MB", "large.png:附件合计超过 16MB", "empty.png:文件内容为空"],
  });
});

test("only the kind that was asked for is taken; an agent takes videos and files as they are", async () => {
  // At 20 MiB it is larger than all attachments of a chat together, yet an agent may have it.
  const video = new File([new Uint8Array(20 * mebibyte)], "clip.mov", { type: "video/quicktime" });
  const paper = new File([pdfFile()], "paper.pdf");
  expect(summary(await collectPickedFiles([paper, png("a.png"), video], "image", true))).toEqual({
    names: ["a.png image", "clip.mov file"],
    errors: ["paper.pdf:请选择 PNG、JPEG、WebP 或 GIF 图片"],
  });
  expect(summary(await collectPickedFiles([png("a.png")], "pdf")).errors).toEqual(["a.png:请选择 PDF 文件"]);
  // Two of them make 40 MiB and the third would make 60, so just the last is refused.
  const large = [video, video, video].map((file) => new File([file], "log.txt"));
  const files = [new File(["x"], "run.sh"), new File([], "empty.txt"), ...large];
  expect(summary(await collectPickedFiles(files, "file"))).toEqual({
    names: ["run.sh file", "log.txt file", "log.txt file"],
    errors: ["empty.txt:附件信息无效或过大 / Invalid attachment or size limit exceeded", "log.txt:附件合计超过 50MB"],
  });
});

test("looks at ten files at most, and says so first", async () => {
  const twelve = Array.from({ length: 12 }, (_, index) => ({ name: `${index}.png`, data: pngFile(), mediaType: "" }));
  // The bad entry comes first and uses up one of the ten places, which leaves nine for the twelve
  // images. The message about the count still precedes the one about the entry.
  const dropped = await prepareDroppedFiles([{ name: "bad", data: "text" }, ...twelve]);
  expect(dropped.files).toHaveLength(9);
  expect(dropped.errors).toEqual(["一次最多添加 10 个附件", "bad:文件数据无效"]);
  const pasted = await prepareClipboardImages([{ data: null }, ...twelve]);
  expect(pasted.files).toHaveLength(9);
  expect(pasted.errors).toEqual(["一次最多添加 10 张图片", "粘贴图片 1:图片数据无效"]);
  expect((await prepareDroppedFiles("files")).errors).toEqual(["拖入文件数据无效"]);
});

test("an agent takes dropped files of any type, and as images those that it can look at", async () => {
  const dropped = [
    { name: "a.png", data: pngFile() },
    { name: "large.png", data: pngFile(2, 2, 9 * mebibyte) },
    { name: "a:b.txt", data: fileOf(["words"]) },
    { name: "empty.txt", data: new Uint8Array() },
  ];
  // The image of 9 MiB is too large to be looked at and becomes a plain file instead of being
  // refused. The colon is replaced because computers do not take it in a name.
  expect(summary(await prepareDroppedFiles(dropped, true))).toEqual({
    names: ["a.png image", "large.png file", "a_b.txt file"],
    errors: ["empty.txt:附件信息无效或过大 / Invalid attachment or size limit exceeded"],
  });
});

test("a dropped file is copied, since the page may use its buffer again", async () => {
  const data = pngFile();
  const { files } = await prepareDroppedFiles([{ name: "a.png", data }]);
  // Wipes the caller's buffer after the intake; had the file kept a reference to it, its data
  // would now be zeros.
  data.fill(0);
  expect(files[0]?.data).toEqual(pngFile());
});

test("a pasted image must be what it was declared to be", async () => {
  // `image/JPG` has to count as JPEG in spite of its spelling. The second image is a JPEG declared
  // as PNG, the third declares nothing and is judged by its content, and the fourth has content
  // that is not recognized, whatever it declares.
  const pasted = await prepareClipboardImages([
    { name: "a", mediaType: "image/JPG", data: jpeg },
    { name: "b", mediaType: "image/png", data: jpeg },
    { name: "c", mediaType: "", data: pdfFile() },
    { name: "d", mediaType: "image/png", data: fileOf(["<svg>"]) },
  ]);
  expect(summary(pasted)).toEqual({
    names: ["a.jpg image"],
    errors: ["b:图片类型与实际内容不一致", "c:剪贴板内容不是图片", "d:仅支持 PNG、JPEG、WebP、GIF 图片或 PDF"],
  });
});

// There are no pickers to open, so the message has to come from the check of the kind alone.
test.each([
  ["folder", "附件类型无效"],
  ["video", "当前对话不支持视频附件"],
])("a chat opens no picker for %s", async (kind, message) =>
  expect(await runAttachmentPicker({ pickers: null }, kind as PickerKind)).toEqual({ files: [], errors: [message] }),
);
