import type { FailureTable } from "#engine/shared/failures.ts";

/** Why a message was not sent to a model, or not answered. */
export const turnFailures = {
  modelRequest: [
    "模型请求失败，请检查 Provider、Base URL、API Key、模型 ID 和网络设置",
    "The model request failed. Check provider, Base URL, API key, model ID and network.",
  ],
  endedEarly: ["模型连接在返回结果前意外结束", "The connection to the model ended before it had answered."],
  answerCut: ["回答达到了模型的长度上限，没有写完", "The answer reached the model’s length limit and is not complete."],
  answerFiltered: [
    "模型服务的内容审查中断了回答，没有写完",
    "The provider’s content filter broke the answer off, so it is not complete.",
  ],
  answerAbandoned: [
    "模型服务出现故障或过载，回答没有写完。请稍后重试",
    "The provider had a fault or was overloaded, so the answer is not complete. Try again later.",
  ],
  noReasoning: [
    "当前设备或网络无法读取深度思考流，请关闭深度思考后重试",
    "Reasoning cannot be received on this device or network. Turn reasoning off and try again.",
  ],
  fileRefused: [
    "请求被拒绝，此模型可能无法读取附件。请换一个模型，或去掉附件后重试",
    "The request was refused: this model may not be able to read the attached file. Choose another model, or ask without the file.",
  ],
  noText: ["模型没有返回文本", "The model answered without any text."],
  accountTimeout: [
    "登录连接准备超时，请检查网络后重试",
    "Your account could not be reached in time. Check your connection and try again.",
  ],

  reservationExceeded: [
    "本次请求所需预留额度超过可用余额，或有请求正在结算。请缩短上下文、降低输出上限。",
    "This request may cost more than is left of your allowance, or another is still being settled. Shorten the context or lower the output limit.",
  ],
  budgetExceeded: [
    "账号剩余额度不足或有请求正在结算。",
    "Your allowance is used up, or a request is still being settled.",
  ],
  versionOutdated: [
    "当前版本不再受支持，请在设置中更新到最新版 Mossferry 后重试。",
    "This version is no longer supported. Update Mossferry in Settings and try again.",
  ],
  paidToolRefused: [
    "内置模型暂不支持此额外收费工具，请关闭该工具后重试。",
    "The built-in models do not support this paid tool yet. Turn it off and try again.",
  ],
  unmeteredOption: [
    "当前请求包含暂不支持计费的选项，请关闭联网搜索或高级请求选项后重试。",
    "This request has an option that cannot be billed yet. Turn off web search or the advanced options and try again.",
  ],

  effortInvalid: ["推理档位无效", "This level of reasoning does not exist."],
  nothingToSend: ["消息内容和附件不能同时为空", "Write a message or attach a file first."],
  modelMissing: ["请先选择模型", "Choose a model first."],
  providerUnavailable: [
    "所选 Provider 不存在或未启用，请先在设置中配置",
    "The selected provider is gone or switched off. Set it up in Settings first.",
  ],

  noBuiltInSearch: ["Provider「{provider}」不支持内建联网搜索", "{provider} has no web search of its own."],
  baseUrlMissing: ["Provider「{provider}」缺少 Base URL", "{provider} has no Base URL."],
  arkRefused: ["方舟流式请求失败（HTTP {status}）", "The Ark request failed (HTTP {status})"],
  arkUnreachable: ["方舟流式请求失败（网络错误）", "The Ark request failed (network error)"],
  arkFailed: ["方舟流式请求失败", "The Ark request failed"],
  arkEndedEarly: ["方舟聊天流式响应提前结束", "Ark’s answer ended early"],
  arkSearchRefused: ["方舟联网流式请求失败（HTTP {status}）", "The Ark request with web search failed (HTTP {status})"],
  arkSearchIncomplete: ["方舟联网响应未完整完成", "Ark did not complete its answer from the web"],
  arkSearchEndedEarly: ["方舟联网流式响应提前结束", "Ark’s answer from the web ended early"],
  arkLookupMissing: ["方舟联网检索模型未配置", "No Ark model is set up for web search"],
  arkLookupRefused: ["方舟联网搜索失败（HTTP {status}）", "Ark’s web search failed (HTTP {status})"],
  arkLookupEmpty: ["方舟联网检索没有执行搜索或返回文本", "Ark’s web search found nothing"],
} as const satisfies FailureTable;

/** For every failed call to a model that has no sentence of its own. */
export const genericModelErrorMessage = turnFailures.modelRequest[0];
