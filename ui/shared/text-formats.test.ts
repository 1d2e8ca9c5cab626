import { expect, test } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { formatRelativeTime, formatTokenUsage } from "./text-formats.ts";

const inBothLanguages = <Text>(format: () => Text): readonly Text[] =>
  (["en", "zh-CN"] as const).map((language) => {
    setLanguage(language);
    return format();
  });

const minute = 60_000;
const day = 24 * 60 * minute;
const now = new Date(2026, 2, 31, 12).getTime();

test.each([
  [-day, "just now", "刚刚"],
  [minute - 1, "just now", "刚刚"],
  [minute, "1 minute ago", "1 分钟前"],
  [119 * minute, "1 hour ago", "1 小时前"],
  [day - 1, "23 hours ago", "23 小时前"],
  [30 * day - 1, "29 days ago", "29 天前"],
  [30 * day, "3/1/2026", "2026/3/1"],
])("%d ms ago is %j", (age, english, chinese) => {
  expect(inBothLanguages(() => formatRelativeTime(now - age, now))).toEqual([english, chinese]);
});

test.each([
  [{ inputTokens: 1200, outputTokens: 350 }, "input 1200 / output 350 tokens", "输入 1200 / 输出 350 tokens"],
  [{ inputTokens: 0, totalTokens: 9 }, "input 0 tokens", "输入 0 tokens"],
  [{ totalTokens: 9 }, "total 9 tokens", "共 9 tokens"],
  [{}, undefined, undefined],
  [null, undefined, undefined],
])("the usage %j reads %j", (usage, english, chinese) => {
  expect(inBothLanguages(() => formatTokenUsage(usage))).toEqual([english, chinese]);
});
