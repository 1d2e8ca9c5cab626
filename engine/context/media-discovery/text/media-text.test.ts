import { expect, test } from "vitest";
import {
  cleanMetadataText,
  mediaTagNames,
  sanitizePlacementAnchor,
  sanitizeSearchQuery,
  splitSearchQueries,
  tokenizeMediaText,
} from "./media-text.ts";
import { containsSensitiveText } from "./sensitive-text.ts";

/** Put together here, so that no scanner takes this file for a leak. */
const made = (prefix: string, length: number): string => prefix + "a1B2".repeat(length).slice(0, length);

const sensitive: readonly string[] = [
  "see HTTPS://example.org",
  "www.example.org",
  "write to ann.o+x@mail.example.org",
  "-----BEGIN RSA PRIVATE KEY-----",
  made("AKIA", 16),
  made("AIza", 35),
  made("ghp_", 36),
  made("glpat-", 20),
  made("xoxb-", 12),
  made("sk_live_", 24),
  made("sk-proj-", 20),
  `Bearer ${made("", 20)}`,
  ["eyJhbGciOi", made("", 12), made("", 12)].join("."),
  "6f1c2c1e-0b1d-4c3e-9a55-0123456789ab",
  "call +49 (30) 12.34-56",
  "born on 2026-03-05",
  "12 Old Harbour Lane",
  "住在 15 号",
  "the Password is swordfish",
  "机密文件",
  "where my family lives",
  "我的 地址",
];
const harmless: readonly string[] = [
  "kingfisher",
  "Boeing 747-400",
  "the 1906 earthquake",
  "a.b@c",
  "sk-ate",
  "three secrets of tides",
  "12 blue lanes",
  "第 3 章",
];

test("what is personal or a secret is found", () => {
  expect(sensitive.filter((text) => !containsSensitiveText(text))).toEqual([]);
  expect(harmless.filter(containsSensitiveText)).toEqual([]);
});

test("a search text is short, of one line, and holds nothing sensitive, not even in what is cut off", () => {
  expect(sanitizeSearchQuery(" <b>jet</b>\n engine\u0000 ")).toBe("jet engine");
  expect(sanitizeSearchQuery("a".repeat(161))).toBe("a".repeat(160));
  for (const refused of [null, "", "a", "token_abcd1234", `${"a".repeat(150)} ann@mail.example.org`]) {
    expect(sanitizeSearchQuery(refused)).toBeNull();
  }
  expect(splitSearchQueries("penguin; Penguin ; emperor penguin；king penguin")).toEqual([
    "penguin",
    "emperor penguin",
  ]);
  expect(sanitizePlacementAnchor("a".repeat(240))).toHaveLength(240);
  expect(sanitizePlacementAnchor(`${" ".repeat(240)}a`)).toBeUndefined();
});

test("markup is taken out, however it is broken", () => {
  expect(cleanMetadataText('A <a href="x">tide</a> table < 5 m')).toBe("A tide table < 5 m");
  expect(cleanMetadataText("<".repeat(500_000), 3)).toBe("<<<");
  expect(mediaTagNames(["sea", { name: " <i>bay</i>" }, { name: 5 }, null, 7])).toEqual(["sea", "bay"]);
});

test.each([
  ["a photo of the Eiffel Tower", "eiffel tower"],
  ["Type A blood", "type a blood"],
  ["HeLa cells", "he la cells"],
  ["Müller_(1906)", "mu ller 1906"],
  ["翠鸟 Alcedo", "翠鸟 alcedo"],
])("%j is told by the words %j", (text, words) => expect(tokenizeMediaText(text).join(" ")).toBe(words));
