/*
 * Runs the endpoint check over a table of provider types, addresses and key use, including the
 * borders between local and public hosts.
 */
import { expect, test } from "vitest";
import type { ProviderType } from "#engine/models/provider-types.ts";
import { checkProviderEndpoint } from "./provider-endpoint-policy.ts";

test.each<[ProviderType, string | null, boolean, string | null]>([
  ["openai", null, true, null],
  ["openai", "https://models.example", true, null],
  ["openai", "http://192.168.1.20", false, "避免明文泄露 API Key"],
  ["openai", "models.example", false, "Base URL 无效"],
  ["openai-compatible", null, false, "必须填写 HTTPS Base URL"],
  ["ollama", null, false, "手机不能用电脑的 localhost"],
  ["ollama", "ftp://host", false, "只支持 http:// 或 https://"],
  ["ollama", "http://127.0.0.1:11434", false, "手机里的 localhost"],
  ["ollama", "http://[::1]:11434", false, "手机里的 localhost"],
  ["ollama", "https://models.example", true, null],
  ["ollama", "http://models.example", false, "公网地址请使用 HTTPS"],
  ["ollama", "http://172.32.0.1", false, "公网地址请使用 HTTPS"],
  ["ollama", "http://[fd00::1]", false, null],
  ["ollama", "http://studio.local", false, null],
  ["ollama", "http://192.168.1.20:11434/v1", false, null],
  ["ollama", "http://192.168.1.20:11434/v1", true, "不能通过明文 HTTP 发送 API Key"],
])("%s at %s, with a key: %s", (type, baseUrl, sendsKey, problem) => {
  const check = () => checkProviderEndpoint(type, baseUrl, sendsKey);
  // `toThrow` with a string looks for it inside the message, so a part is enough.
  if (problem) expect(check).toThrow(problem);
  else expect(check).not.toThrow();
});
