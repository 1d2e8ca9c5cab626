/*
 * Checks how a message is split into its text and the paths of its uploaded files. A list with a
 * relative path, a network path or a broken line, or with no path, must leave the message whole.
 */
import { expect, test } from "vitest";
import { uploadedFilesMarker as marker } from "#engine/store/records/uploaded-files-marker.ts";
import { parseUploadedFiles } from "./uploaded-files.ts";

const lines = (...all: readonly string[]): string => all.join("\n");

// JSON turns the second path into C:\50%.txt, and encoding gives C%3A%5C50%25.txt. A lone
// surrogate becomes U+FFFD first, since encodeURIComponent throws on it.
test.each<[string, string, string, readonly string[]]>([
  [
    "two files, one named twice",
    lines("Read these.", "", `${marker} `, '"/home/me/a b.md"', '"C:\\\\50%.txt"', '"/home/me/a b.md"'),
    "Read these.",
    ["/home/me/a%20b.md", "C%3A%5C50%25.txt"],
  ],
  ["text behind the files", lines(marker, '"/a.md"', "Thanks."), "Thanks.", ["/a.md"]],
  ["a relative path", lines("See", marker, '"a.md"'), lines("See", marker, '"a.md"'), []],
  ["a path in a network", lines(marker, '"//host/a.md"'), lines(marker, '"//host/a.md"'), []],
  ["a broken line", lines(marker, '"/a.md"', '"/b'), lines(marker, '"/a.md"', '"/b'), []],
  ["the marker alone", lines(marker, "", "a "), lines(marker, "", "a "), []],
  ["half a character", lines(marker, '"/\\ud800.md"'), "", ["/%EF%BF%BD.md"]],
])("a message with %s", (_, message, text, sources) => {
  expect(parseUploadedFiles(message)).toEqual({ text, sources });
});
