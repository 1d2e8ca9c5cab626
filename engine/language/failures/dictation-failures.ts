import type { FailureTable } from "#engine/shared/failures.ts";

/** Speech to text. */
export const dictationFailures = {
  signIn: ["请先登录 Mossferry 账号", "Sign in to Mossferry"],
  noAccountForRecording: ["Sign in to use built-in dictation.", "请先登录，再使用内置听写。"],
  noAccountForLive: ["Sign in to use dictation.", "请先登录，再使用听写。"],
  noProvider: [
    "Configure a supported speech API provider for dictation in Settings first.",
    "请先在设置中为听写配置受支持的语音 API 服务商。",
  ],
  noLiveProvider: [
    "Configure an OpenAI API provider for dictation in Settings first.",
    "请先在设置中为听写配置 OpenAI API 服务商。",
  ],
  keyInvalid: [
    "This API key holds characters that cannot be sent. Check it in Settings.",
    "此 API Key 含有无法发送的字符，请在设置中检查。",
  ],
  builtInModelOnly: [
    "Select built-in Doubao dictation for this model.",
    "此模型只能用于内置豆包听写，请在设置中改选内置听写。",
  ],
  mistralModelNeeded: [
    "Select a Mistral transcription model for this API key.",
    "请为此 API Key 选择 Mistral 的转写模型。",
  ],

  recordingInvalid: ["Invalid or oversized audio recording.", "录音无效或过大。"],
  recordingSizeInvalid: ["Empty or oversized audio recording.", "录音为空或过大。"],
  recordingTooLong: ["Record at most two minutes at a time.", "每次最多录音两分钟。"],
  wavInvalid: ["Invalid or oversized WAV recording.", "WAV 录音无效或过大。"],

  allowanceSpent: [
    "账号可用额度不足，请充值或使用自己的 API Key。",
    "Your account has no credit left. Top it up, or use an API key of your own.",
  ],
  serviceUnavailable: [
    "内置语音服务尚未配置或暂不可用，请稍后重试或使用自己的 API Key。",
    "Built-in dictation is not available at the moment. Try again later, or use an API key of your own.",
  ],
  serviceMissing: [
    "内置语音接口不可用（HTTP 404），请联系管理员检查 model-proxy 部署；也可在设置中选择自己的 OpenAI API Key。",
    "Built-in dictation cannot be reached (HTTP 404). Ask your administrator to check the model proxy, or choose an OpenAI API key of your own in Settings.",
  ],
  modelMissing: [
    "听写模型或接口不可用（HTTP 404），请检查所选模型及该 API Key 的模型访问权限。",
    "This dictation model cannot be reached (HTTP 404). Check the chosen model, and whether your API key may use it.",
  ],
  recognitionRefused: [
    "Speech recognition failed (HTTP {status}). Check the provider, key and transcription model in Settings.",
    "语音识别失败（HTTP {status}），请在设置中检查服务商、API Key 和转写模型。",
  ],
  doubaoRefused: [
    "豆包听写失败（HTTP {status}），请稍后重试或选择其他听写模型。",
    "Doubao could not write this down (HTTP {status}). Try again later, or choose another dictation model.",
  ],
  liveRefused: [
    "OpenAI live dictation connection failed (HTTP {status}).",
    "OpenAI 实时听写连接失败（HTTP {status}）。",
  ],
  transcriptCut: [
    "录音转写超出长度限制，请分段录音。",
    "This recording is too long to be written down in one piece. Record it in parts.",
  ],
  responseInvalid: ["Invalid speech recognition response.", "语音识别服务的响应无效。"],
  liveMessageInvalid: ["Invalid live transcription", "实时转写的响应无效"],
  credentialInvalid: ["Invalid speech session credential.", "语音会话凭据无效。"],
} as const satisfies FailureTable;
