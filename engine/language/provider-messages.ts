/*
 * Turns the Chinese results of saving or testing a provider into English by looking up the whole
 * text. A text that is not in the table, or a reader of another language, gets the text back
 * unchanged.
 */
import type { Language } from "#engine/shared/language-choice.ts";

/** What comes of saving or testing a provider is said in Chinese. This gives it in the reader's language. */
export const translateProviderMessage = (text: string, language: Language): string =>
  (language === "en" && messages.get(text)) || text;

/**
 * It stands in the keys as well as in the English, so it must equal the address in the incoming
 * Chinese text letter for letter; otherwise those two messages stay Chinese. It has to be declared
 * above the table, which reads it while the module loads.
 */
const example = "http://192.168.1.20:11434/v1";

/**
 * Keys are matched exactly: one more full stop or space in the incoming text and its entry is not
 * found.
 */
const messages: ReadonlyMap<string, string> = new Map([
  ["连接成功", "Connected"],
  ["Provider 不存在或未启用", "The provider is gone or switched off."],
  ["Provider 不存在或已被删除", "The provider has been deleted."],
  ["OpenAI 兼容 Provider 必须填写 HTTPS Base URL", "An OpenAI-compatible provider needs an HTTPS Base URL."],
  ["Base URL 无效，请填写完整的 https:// 地址", "The Base URL is not valid. Enter the whole address, with https://."],
  [
    "移动端仅允许非 Ollama Provider 使用 HTTPS，避免明文泄露 API Key",
    "The Base URL must begin with https://, so that the API key never travels in the clear.",
  ],
  [
    `手机不能用电脑的 localhost；请填写 Ollama 的局域网地址，例如 ${example}`,
    `A phone cannot use a computer’s localhost. Enter Ollama’s address on your local network, such as ${example}`,
  ],
  [
    `手机里的 localhost 指手机本身；请改填运行 Ollama 的电脑局域网 IP，例如 ${example}`,
    `On a phone, localhost is the phone itself. Enter the local address of the computer that runs Ollama, such as ${example}`,
  ],
  [
    "Ollama Base URL 无效，请填写完整的 http:// 或 https:// 地址",
    "The Base URL is not valid. Enter the whole address, with http:// or https://.",
  ],
  ["Ollama Base URL 只支持 http:// 或 https://", "The Base URL must begin with http:// or https://."],
  [
    "移动端仅允许通过局域网 HTTP 连接 Ollama；公网地址请使用 HTTPS",
    "Plain HTTP reaches Ollama on your local network only. Use HTTPS for a public address.",
  ],
  [
    "不能通过明文 HTTP 发送 API Key；请清空 Key，或为 Ollama 配置 HTTPS",
    "An API key cannot be sent over plain HTTP. Remove the key, or set up HTTPS for Ollama.",
  ],
]);
