/*
 * Pairs each message about a model provider with its translation, for setup, key storage and the
 * listing of models. The first text of a pair is the one createFailureTranslator looks for, and
 * the second replaces it. Each first text here holds Chinese characters, so these rows become
 * rules for English readers only, and a Chinese reader gets the message unchanged. Values are
 * carried over by name: with "获取 Ollama 模型失败（HTTP 401）", {provider} takes "Ollama" and {status}
 * takes "401", which gives "The models of Ollama could not be listed (HTTP 401)."
 */
import type { FailureTable } from "#engine/shared/failures.ts";

/**
 * Filled into both languages of two Ollama rows when the module loads, so it is fixed text by the
 * time a rule is made from them, not a value in braces such as {status}. The translator escapes
 * its dots and matches it character by character. A message that spells out another address would
 * therefore stay in Chinese, so texts built elsewhere must change together with this one.
 */
const example = "http://192.168.1.20:11434/v1";

/** What stands against a model provider, and the lists of models that it should give. */
export const providerFailures = {
  connected: ["连接成功", "Connected"],
  missing: ["Provider 不存在或已被删除", "The provider has been deleted."],
  unavailable: ["Provider 不存在或未启用", "The provider is gone or switched off."],
  modelIdMissing: ["请先填写至少一个模型 ID", "Enter at least one model ID first."],
  signInFailed: ["内置模型认证失败", "The built-in models did not accept your account"],
  builtInNotEditable: ["客户端内置 Provider 不能编辑", "Built-in providers cannot be edited."],
  builtInNotDeletable: ["客户端内置 Provider 不能删除", "Built-in providers cannot be deleted."],

  addressMissing: [
    "OpenAI 兼容 Provider 必须填写 HTTPS Base URL",
    "An OpenAI-compatible provider needs an HTTPS Base URL.",
  ],
  addressInvalid: [
    "Base URL 无效，请填写完整的 https:// 地址",
    "The Base URL is not valid. Enter the whole address, with https://.",
  ],
  addressInsecure: [
    "移动端仅允许非 Ollama Provider 使用 HTTPS，避免明文泄露 API Key",
    "The Base URL must begin with https://, so that the API key never travels in the clear.",
  ],
  ollamaAddressMissing: [
    `手机不能用电脑的 localhost；请填写 Ollama 的局域网地址，例如 ${example}`,
    `A phone cannot use a computer’s localhost. Enter Ollama’s address on your local network, such as ${example}`,
  ],
  ollamaAddressLocal: [
    `手机里的 localhost 指手机本身；请改填运行 Ollama 的电脑局域网 IP，例如 ${example}`,
    `On a phone, localhost is the phone itself. Enter the local address of the computer that runs Ollama, such as ${example}`,
  ],
  ollamaAddressInvalid: [
    "Ollama Base URL 无效，请填写完整的 http:// 或 https:// 地址",
    "The Base URL is not valid. Enter the whole address, with http:// or https://.",
  ],
  ollamaProtocol: ["Ollama Base URL 只支持 http:// 或 https://", "The Base URL must begin with http:// or https://."],
  ollamaAddressPublic: [
    "移动端仅允许通过局域网 HTTP 连接 Ollama；公网地址请使用 HTTPS",
    "Plain HTTP reaches Ollama on your local network only. Use HTTPS for a public address.",
  ],
  ollamaKeyInsecure: [
    "不能通过明文 HTTP 发送 API Key；请清空 Key，或为 Ollama 配置 HTTPS",
    "An API key cannot be sent over plain HTTP. Remove the key, or set up HTTPS for Ollama.",
  ],

  keysOwnerDiffers: [
    "本机 API Key 的账号归属与数据库绑定不一致",
    "The API keys on this device belong to another account than its records.",
  ],
  keyNotReady: ["本机 API Key 安全存储尚未就绪", "The API key on this device cannot be read."],
  keyRecordInvalid: ["本机 API Key 安全存储数据无效", "What is stored of an API key on this device is not valid."],

  builtInMissing: ["内置 Provider 配置不存在", "This version has no such built-in provider."],
  arkMissing: ["内置火山方舟配置不存在", "This version has no built-in Ark models."],
  notListable: ["只有客户端内置 Provider 支持自动获取模型", "Only built-in providers can list their models."],
  nothingOffered: ["该模型分类当前没有可用模型", "This provider offers no models at the moment."],
  listRefused: [
    "获取 {provider} 模型失败（HTTP {status}）",
    "The models of {provider} could not be listed (HTTP {status}).",
  ],
  listInvalid: ["{provider} 模型接口返回格式无效", "{provider} answered with something that is no list of models."],
  builtInListRefused: ["获取内置模型失败（HTTP {status}）", "The built-in models could not be listed (HTTP {status})."],
  builtInListInvalid: ["内置模型接口返回格式无效", "The list of built-in models came in an unknown form."],
  modelCacheInvalid: ["内置模型缓存数据无效", "The stored list of built-in models is not valid."],
} as const satisfies FailureTable;
