/*
 * Runs plain descriptor objects through `validateAttachments` and expects either equal copies or
 * one exact error text. The `file` helper builds a descriptor that passes as it stands, so a case
 * overrides just the field it is about. Picked files go through `describeForComputer` first, and
 * its result has to pass the same validation.
 */
import { expect, test } from "vitest";
import { newId } from "#engine/shared/identifiers.ts";
import {
  describeForComputer,
  memoryFileAttachment,
  type RemoteAttachment,
  validateAttachments,
} from "./agent-attachments.ts";

const mebibyte = 1_048_576;
/**
 * The id is new on each call because a list that holds one id twice is refused.
 */
const file = (fields: Partial<RemoteAttachment> = {}): RemoteAttachment => ({
  id: newId(),
  kind: "file",
  name: "run.sh",
  mediaType: "application/octet-stream",
  size: 5 * mebibyte,
  sha256: "a".repeat(64),
  ...fields,
});
const image = { kind: "image", mediaType: "image/png" } as const;

test("accepts up to 50 MiB, and copies only what belongs to a descriptor", () => {
  // Ten files of 5 MiB make exactly 50 MiB, so both the count and the total stand at their limits
  // and must still pass.
  const ten = Array.from({ length: 10 }, () => file());
  expect(validateAttachments(ten.map((item) => ({ ...item, path: "/etc" })))).toEqual(ten);
  expect(validateAttachments([file({ ...image, size: 8 * mebibyte })])).toHaveLength(1);
  const data = new Uint8Array([1, 2]);
  expect(memoryFileAttachment("notes.txt", data)).toMatchObject({ name: "notes.txt", size: 2, source: "memory", data });
});

test("whatever was picked is described as a computer takes it", () => {
  const picked = [
    file({ ...image, name: 'Shot 12:30 "new"?.png' }),
    file({ ...image, size: 9 * mebibyte }),
    { ...file({ name: "paper.pdf", mediaType: "application/pdf" }), kind: "pdf" },
  ];
  const described = validateAttachments(picked.map(describeForComputer));
  // Each refused character becomes one underscore, so `"new"?` turns into `_new__`. The second
  // image has 9 MiB, more than an image may have, and travels as a plain file, as does the PDF.
  expect(described.map(({ name, kind }) => `${name} ${kind}`)).toEqual([
    "Shot 12_30 _new__.png image",
    "run.sh file",
    "paper.pdf file",
  ]);
});

const invalid = "附件信息无效或过大 / Invalid attachment or size limit exceeded";
const sameId = newId();

// The eleven items can be null because the count is checked before an item is parsed. In the last
// case each file of 30 MiB passes alone, and the sum of 60 MiB is what fails.
test.each<[string, string, readonly unknown[]]>([
  ["eleven", "最多添加 10 个附件 / Attach up to 10 attachments", Array.from({ length: 11 }, () => null)],
  ["one id twice", invalid, [file({ id: sameId }), file({ id: sameId })]],
  ["a path as name", invalid, [file({ name: "../run.sh" })]],
  ["a name of dots", invalid, [file({ name: ". ." })]],
  ["a name that computers refuse", invalid, [file({ name: "a:b" })]],
  ["an empty file", invalid, [file({ size: 0 })]],
  ["a large image", invalid, [file({ ...image, size: 8 * mebibyte + 1 })]],
  ["an image that is a file", invalid, [file({ kind: "image" })]],
  ["no digest", invalid, [file({ sha256: "A".repeat(64) })]],
  [
    "60 MiB",
    "附件合计不能超过 50MB / Attachments cannot exceed 50 MB in total",
    [file({ size: 30 * mebibyte }), file({ size: 30 * mebibyte })],
  ],
])("refuses %s", (_, message, items) => expect(() => validateAttachments(items)).toThrow(new Error(message)));
