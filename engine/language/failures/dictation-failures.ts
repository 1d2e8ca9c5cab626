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
  recorderMissing: ["This device cannot record a supported audio format.", "此设备无法录制受支持的音频格式。"],
  recorderFailed: ["Microphone recording failed. Please retry.", "麦克风录音失败，请重试。"],
  recordingTooLarge: ["Recording is too large. Please record a shorter message.", "录音过大，请缩短录音。"],
  recordingEmpty: [
    "No audio was recorded. Start dictation and speak before stopping.",
    "没有录到声音。请开始听写，说完后再结束。",
  ],
  recordingUnreadable: ["Unable to read recording.", "无法读取录音。"],
  preparationTimedOut: [
    "Audio preparation timed out. 音频处理超时，请重新录音。",
    "Audio preparation timed out. Please record again.",
  ],
  transcriptionTimedOut: [
    "Transcription timed out while waiting for the account or speech service. 等待账号或语音服务超时；本次结果已取消，不会自动重试。",
    "Transcription timed out while waiting for the account or speech service. It was cancelled and will not be retried.",
  ],
  nothingRecognized: ["No speech was recognized. Please retry.", "没有识别到语音，请重试。"],

  microphoneRefused: [
    "没有麦克风权限，请允许使用麦克风后重试。",
    "No access to the microphone. Allow it and try again.",
  ],
  microphoneTimedOut: [
    "麦克风准备超时，请检查麦克风权限后重试。",
    "The microphone did not start in time. Check its permission and try again.",
  ],
  sampleRateRefused: ["This device does not support 24kHz live audio.", "此设备不支持 24kHz 实时音频。"],
  credentialTimedOut: [
    "获取语音连接凭据超时，请检查登录状态和网络。",
    "Live dictation could not be prepared in time. Check your sign-in and network.",
  ],
  socketTimedOut: [
    "语音网络连接超时，请检查网络后重试。",
    "The connection for live dictation took too long. Check your network and try again.",
  ],
  sessionTimedOut: ["语音服务初始化超时，请稍后重试。", "The speech service did not start in time. Try again later."],
  liveTooLong: ["单次听写最多两分钟。", "Dictate at most two minutes at a time."],
  liveTooShort: ["录音太短，请按住说话。", "The recording is too short. Speak a little longer."],
  liveAudioStuck: [
    "录音过长或语音连接不可用。",
    "The recording is too long, or the speech connection is not available.",
  ],
  liveNetworkSlow: ["语音网络发送过慢，请检查连接。", "Your speech is sent too slowly. Check your connection."],
  liveEndTimedOut: [
    "语音收尾超时，已保留识别出的文字。",
    "Dictation took too long to finish. The recognized text was kept.",
  ],
  liveCommitTimedOut: [
    "语音收尾超过 10 秒，已保留识别出的文字。",
    "Dictation took more than 10 seconds to finish. The recognized text was kept.",
  ],
  liveServiceFailed: [
    "实时语音服务不可用，请检查模型权限、额度或服务端配置。",
    "Live dictation is not available. Check the model's permission, your credit and the service.",
  ],
  liveConnectionFailed: [
    "实时语音连接失败，请检查网络和服务部署。",
    "Live dictation could not connect. Check your network and the service.",
  ],
  liveConnectionLost: [
    "实时语音连接中断，已保留识别出的文字。",
    "The connection for live dictation was lost. The recognized text was kept.",
  ],
  transcriptTooLarge: ["Transcription too large", "转写内容过长"],
  liveMessageInvalid: ["Invalid live transcription", "实时转写的响应无效"],
  credentialInvalid: ["Invalid speech session credential.", "语音会话凭据无效。"],
} as const satisfies FailureTable;
