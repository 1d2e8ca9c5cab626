/*
 * Puts a stored Chinese failure into English by passing the text through every row of one table,
 * from top to bottom, each row working on the result of the one before. A Chinese reader gets the
 * text untouched, and so does an English reader where no row matches. The table is a constant
 * declared below the function that reads it, so the function can be called only once the module
 * has loaded.
 */
import type { Language } from "#engine/shared/language-choice.ts";

/** For every failed call to a model that has no sentence of its own. */
export const genericModelErrorMessage = "模型请求失败，请检查 Provider、Base URL、API Key、模型 ID 和网络设置";

/** Why a message was not sent, or not answered, is kept in Chinese. This gives it in the reader's language. */
export const translateTurnFailure = (text: string, language: Language): string =>
  language === "en" ? failures.reduce((result, [chinese, english]) => result.replace(chinese, english), text) : text;

/**
 * A plain string is replaced wherever it first occurs, so words around it stay as they are. The
 * patterns with ^ and $ match only when the sentence is the whole text, and they carry the file
 * name over as $1. Their (.+) is greedy: in 附件“a”b.pdf”已损坏，请重新添加 the name is a”b.pdf, not a. A
 * literal dollar sign in an English text would need doubling, as replace gives it a meaning.
 */
const failures: readonly (readonly [chinese: string | RegExp, english: string])[] = [
  [genericModelErrorMessage, "The model request failed. Check provider, Base URL, API key, model ID and network."],
  ["模型连接在返回结果前意外结束", "The connection to the model ended before it had answered."],
  [
    "当前设备或网络无法读取深度思考流，请关闭深度思考后重试",
    "Reasoning cannot be received on this device or network. Turn reasoning off and try again.",
  ],
  [
    "登录连接准备超时，请检查网络后重试",
    "Your account could not be reached in time. Check your connection and try again.",
  ],
  ["使用内置模型前请先登录 Mossferry 账号", "Sign in to Mossferry to use the built-in models."],
  [
    "本次请求所需预留额度超过可用余额，或有请求正在结算。请缩短上下文、降低输出上限。",
    "This request may cost more than is left of your allowance, or another is still being settled. Shorten the context or lower the output limit.",
  ],
  ["账号剩余额度不足或有请求正在结算。", "Your allowance is used up, or a request is still being settled."],
  [
    "内置模型暂不支持此额外收费工具，请关闭该工具后重试。",
    "The built-in models do not support this paid tool yet. Turn it off and try again.",
  ],
  [
    "当前请求包含暂不支持计费的选项，请关闭联网搜索或高级请求选项后重试。",
    "This request has an option that cannot be billed yet. Turn off web search or the advanced options and try again.",
  ],
  [
    "所选 Provider 不存在或未启用，请先在设置中配置",
    "The selected provider is gone or switched off. Set it up in Settings first.",
  ],
  ["父节点不存在或不属于当前画布", "The card that this message answers is no longer on this canvas."],
  ["该方框正在等待删除，请先撤销或完成删除", "This card is about to be deleted. Undo or finish the deletion first."],
  ["存储空间不足，附件未保存", "There is not enough storage on this device for the attachments."],
  [/无法打开附件存储|附件数据库操作失败/, "The attachments on this device cannot be read or saved."],
  ["本次附件合计超过移动端 16MB 限制", "The attachments of this message exceed 16 MB in total."],
  [
    /^附件“(.+)”尚未同步到此设备，请联网同步后重试$/,
    "The attachment “$1” has not synced to this device yet. Go online, sync and try again.",
  ],
  [/^附件“(.+)”已损坏，请重新添加$/, "The attachment “$1” is damaged. Add it again."],
  [
    /^附件“(.+)”不受移动端支持，请在原设备处理后重试$/,
    "The attachment “$1” is not supported on phones. Continue on the device that added it.",
  ],
];
