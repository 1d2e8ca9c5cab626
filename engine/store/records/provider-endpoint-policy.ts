import type { ProviderType } from "#engine/models/provider-config.ts";
import { ipv4Numbers, parseUrl } from "#engine/shared/public-urls.ts";

/**
 * Fails unless the phone may talk to the provider: over HTTPS, or, without a key, to an Ollama server on the local
 * network. A key never travels in the clear.
 */
export const checkProviderEndpoint = (type: ProviderType, baseUrl: string | null, sendsKey: boolean): void => {
  const problem = type === "ollama" ? ollamaProblem(baseUrl, sendsKey) : endpointProblem(type, baseUrl);
  if (problem) throw new Error(problem);
};

export const isLocalhost = (host: string): boolean =>
  /^(?:localhost|.*\.localhost|0\.0\.0\.0|::1|\[::1\]|127\..*)$/.test(host.toLowerCase());

/** Addresses and names that only the local network knows. */
export const isPrivateNetworkHost = (host: string): boolean => {
  const name = host.toLowerCase().replace(/^\[|\]$/g, "");
  if (name.includes(":")) return /^(?:f[cd]|fe[89ab])/.test(name);
  if (name.endsWith(".local") || !name.includes(".")) return true;
  return isPrivateAddress(ipv4Numbers(name));
};

const isPrivateAddress = ([a = 0, b = 0]: readonly number[]): boolean =>
  a === 10 ||
  (a === 172 && b >= 16 && b <= 31) ||
  (a === 192 && b === 168) ||
  (a === 169 && b === 254) ||
  (a === 100 && b >= 64 && b <= 127);

const ollamaProblem = (baseUrl: string | null, sendsKey: boolean): string | null => {
  if (!baseUrl) return "手机不能用电脑的 localhost；请填写 Ollama 的局域网地址，例如 http://192.168.1.20:11434/v1";
  const url = parseUrl(baseUrl);
  if (!url) return "Ollama Base URL 无效，请填写完整的 http:// 或 https:// 地址";
  if (url.protocol !== "http:" && url.protocol !== "https:") return "Ollama Base URL 只支持 http:// 或 https://";
  if (isLocalhost(url.hostname)) {
    return "手机里的 localhost 指手机本身；请改填运行 Ollama 的电脑局域网 IP，例如 http://192.168.1.20:11434/v1";
  }
  if (url.protocol === "https:") return null;
  if (!isPrivateNetworkHost(url.hostname)) return "移动端仅允许通过局域网 HTTP 连接 Ollama；公网地址请使用 HTTPS";
  return sendsKey ? "不能通过明文 HTTP 发送 API Key；请清空 Key，或为 Ollama 配置 HTTPS" : null;
};

const endpointProblem = (type: ProviderType, baseUrl: string | null): string | null => {
  if (!baseUrl) return type === "openai-compatible" ? "OpenAI 兼容 Provider 必须填写 HTTPS Base URL" : null;
  const url = parseUrl(baseUrl);
  if (!url) return "Base URL 无效，请填写完整的 https:// 地址";
  return url.protocol === "https:" ? null : "移动端仅允许非 Ollama Provider 使用 HTTPS，避免明文泄露 API Key";
};
