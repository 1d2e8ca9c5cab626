import type { ConnectionFault } from "#engine/chat/client/model-turn.ts";
import { pickText } from "#engine/language/language-store.ts";

/** What a failed test has found, and what to do about it. The test's own message is the same for all failures. */
export const connectionAdvice = (fault: ConnectionFault, model: string): string => pickText(...adviceFor(model)[fault]);

const adviceFor = (model: string): Record<ConnectionFault, readonly [chinese: string, english: string]> => ({
  "no-key": ["该 Provider 需要 API Key。请填写后再测试。", "This provider needs an API key. Enter one and test again."],
  key: [
    "API Key 未被接受。请从服务商处重新复制完整的 Key。",
    "The API key was not accepted. Copy the whole key from the vendor again.",
  ],
  forbidden: [
    `服务商拒绝了访问。请确认此 Key 可以在你所在的地区使用「${model}」。`,
    `The provider denied access. Check that this key may use “${model}” from where you are.`,
  ],
  limit: [
    "服务商账号的额度不足，或请求过于频繁。请检查余额，或稍后再试。",
    "Your account with the vendor is out of credit or over its rate limit. Check it, or try again later.",
  ],
  model: [
    `服务商拒绝了对「${model}」的请求。请检查模型 ID 和 API 协议。`,
    `The provider refused the request for “${model}”. Check the model ID and the API protocol.`,
  ],
  "not-found": [
    `在此地址找不到「${model}」。请检查模型 ID、Base URL 和 API 协议。`,
    `“${model}” was not found at this address. Check the model ID, the Base URL and the API protocol.`,
  ],
  down: ["服务商暂时出现故障。请稍后再试。", "The provider is having trouble of its own. Try again later."],
  unreachable: [
    "无法连接到服务商。请检查网络和 Base URL。",
    "The provider could not be reached. Check your connection and the Base URL.",
  ],
  silent: [
    "服务商长时间没有回应。请检查 Base URL，或稍后再试。",
    "The provider did not answer in time. Check the Base URL, or try again later.",
  ],
});
