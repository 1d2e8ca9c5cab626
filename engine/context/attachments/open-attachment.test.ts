// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { openAttachmentBytes } from "./open-attachment.ts";

/**
 * Five bytes, just the limit that the phone below sets, so this file passes and one of six bytes
 * is refused.
 */
const bytes = new TextEncoder().encode("Hello");

test("a phone gets the file under its own name alone", async () => {
  const openAttachment = vi.fn(async () => ({ uri: "file:1" }));
  const phone = { files: { maxOpenedBytes: 5, transfers: null, openAttachment, open: async () => undefined } };
  expect(await openAttachmentBytes(phone, "../../notes/a\u0000.txt", "text/plain", bytes)).toEqual({ uri: "file:1" });
  expect(openAttachment.mock.calls).toEqual([[{ name: "a.txt", data: btoa("Hello"), open: true }]]);
  await expect(openAttachmentBytes(phone, "a", "text/plain", new Uint8Array(6))).rejects.toThrow(
    "Attachment unavailable",
  );
});

// An empty name means that no `download` was set and the tab shows the file. SVG is an image type,
// yet it must download like HTML.
test.each([
  ["text/plain", ""],
  ["text/html", "a.txt"],
  ["image/svg+xml", "a.txt"],
])("a browser gets %s with the download name %j", async (mediaType, download) => {
  const clicked: HTMLAnchorElement[] = [];
  // A plain function, since an arrow function would not receive the clicked link as `this`.
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    clicked.push(this);
  });
  await openAttachmentBytes({ files: null }, "a.txt", mediaType, bytes);
  expect(clicked).toMatchObject([{ download, target: "_blank", rel: "noopener" }]);
});
