/*
 * Checks messages of agents in both directions, since they may arrive in Chinese, in English or in
 * both at once. The table is also run through the general `translateError`, to show that no other
 * translation gets hold of its texts first.
 */
import { afterEach, expect, test } from "vitest";
import { agentMessageTranslations } from "./agent-messages.ts";
import { setLanguage } from "./language-store.ts";
import { isImportRefusal, translateAgentMessage } from "./translate-agent-message.ts";
import { translateError } from "./translate-error.ts";

// The first test switches the shared language to English, which would otherwise stay so for the
// tests after it.
afterEach(() => setLanguage("zh-CN"));

test("every message of the table comes out whole, also where failures of every kind are translated", () => {
  setLanguage("en");
  for (const [chinese, english] of agentMessageTranslations) expect(translateError(chinese)).toBe(english);
});

const runningRefusal = "会话仍在执行，请先在 Codex 中停止或等待完成再导入";
const runningRefusalInEnglish = "The session is running. Stop it in Codex or wait for completion before importing.";

// Each row holds a name, the message, and what it must become in English and in Chinese. The
// refusals lose their wrapping in both languages, while the prefix "401: " stays.
test.each([
  ["a known part of an unknown text", "画布导入已取消（3）", "画布导入Cancelled（3）", "画布导入已取消（3）"],
  [
    "sentences that follow each other",
    "如果你使用代理，请在设置 → Codex Agent → Codex 代理中配置代理地址并保存重连。若仍失败，请检查代理连通性、网络出口、账号权限及服务地区支持；此提示不代表需要重新登录。",
    expect.stringContaining("save and reconnect. If it still fails"),
    expect.stringContaining("保存重连。若仍失败"),
  ],
  ["a refusal with its wrapping", `Error: ${runningRefusal}。`, runningRefusalInEnglish, runningRefusal],
  [
    "an English refusal from the desktop",
    `Error invoking remote method 'codex:importSession': Error: ${runningRefusalInEnglish}`,
    runningRefusalInEnglish,
    runningRefusal,
  ],
  [
    "the bilingual message",
    "401: Claude Code 的凭据被服务端拒绝，请重新登录 / Claude Code credentials were rejected by the server; sign in again",
    "401: Claude Code credentials were rejected by the server; sign in again",
    "401: Claude Code 的凭据被服务端拒绝，请重新登录",
  ],
])("translates %s", (_name, message, english, chinese) => {
  // `toEqual` is needed because one row expects `stringContaining` matchers, which `toBe` would
  // compare by identity.
  expect(translateAgentMessage(message, "en")).toEqual(english);
  expect(translateAgentMessage(message, "zh-CN")).toEqual(chinese);
});

// The text must be the refusal as a whole; the words 导入失败： before it are enough to make it
// something else.
test("a refusal inside other text is none", () => {
  expect(isImportRefusal(runningRefusal)).toBe(true);
  expect(isImportRefusal(`导入失败：${runningRefusal}`)).toBe(false);
});
