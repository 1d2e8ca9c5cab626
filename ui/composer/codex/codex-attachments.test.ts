/*
 * Checks which attachments Codex takes, keeps or refuses, and that the three exported functions
 * agree about the same file. The table varies the file's kind, the computer's abilities and the
 * model; the last test covers the limit on total size.
 */
import { beforeEach, expect, test } from "vitest";
import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import { type CodexReader, canCodexRead, codexAttachmentNotes, codexAttachmentRules } from "./codex-attachments.ts";

const mebibyte = 1_048_576;
const attachment = (name: string, kind: "image" | "pdf" | "file", megabytes = 1) =>
  ({ id: name, name, kind, size: megabytes * mebibyte }) as PendingAttachment;

const able = { fileUpload: true, imageUpload: true };
const seeing = { inputModalities: ["text", "image"] };
const blind = { inputModalities: ["text"] };

beforeEach(() => setLanguage("en"));

// "taken" means accepted and ready to send, "kept" means accepted but held until the model is
// known, and a pattern means refused with a matching text.
test.each<[string, "image" | "pdf" | "file", CodexReader, "taken" | "kept" | RegExp]>([
  ["a file", "file", { abilities: able, model: blind }, "taken"],
  ["a file for an old computer", "file", { abilities: {}, model: seeing }, /: The execution computer does not adver/],
  ["a PDF that was picked for a chat", "pdf", { abilities: able, model: seeing }, /: This attachment is not supported/],
  ["an image", "image", { abilities: able, model: seeing }, "taken"],
  ["an image before the model is known", "image", { abilities: {}, model: undefined }, "kept"],
  ["an image for a blind model", "image", { abilities: able, model: blind }, /: This attachment is not supported/],
  ["an image for an old computer", "image", { abilities: {}, model: seeing }, /: This attachment is not supported/],
])("%s", (_, kind, reader, outcome) => {
  const file = attachment("a", kind);
  const { accepted, refusals } = codexAttachmentRules(reader).filter([], [file]);
  const isAccepted = typeof outcome === "string";
  expect([accepted, refusals]).toEqual(isAccepted ? [[file], []] : [[], [expect.stringMatching(outcome)]]);
  expect(canCodexRead([file], reader)).toBe(outcome === "taken");
  // Whatever holds the message back is explained.
  const roles = codexAttachmentNotes([file], reader).map(({ role }) => role);
  // A pattern turned into a string matches neither key, so the fallback expects an alert.
  expect(roles).toEqual({ taken: [], kept: ["status"] }[String(outcome)] ?? ["alert"]);
});

test("files may come to 50 MB, and a refused one takes no room", () => {
  const { filter } = codexAttachmentRules({ abilities: able, model: seeing });
  // The PDF is refused for its kind and its 30 MB are not counted. So 10 + 30 = 40 lets "b" in,
  // and 40 + 20 = 60 keeps "c" out. Had the PDF counted, "b" would not fit.
  const offered = [attachment("a", "pdf", 30), attachment("b", "file", 30), attachment("c", "file", 20)];
  const { accepted, refusals } = filter([attachment("first", "file", 10)], offered);
  expect(accepted.map(({ name }) => name)).toEqual(["b"]);
  // Refusals for the kind come before those for the size, whatever the order of the files.
  expect(refusals).toEqual([
    "a: This attachment is not supported by the current Codex",
    "Attachments cannot exceed 50 MB in total",
  ]);
});
