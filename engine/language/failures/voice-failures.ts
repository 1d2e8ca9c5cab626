import type { FailureTable } from "#engine/shared/failures.ts";

/** Conversations by voice with an agent. */
export const voiceFailures = {
  unsupported: ["Voice requires microphone and WebRTC support.", "语音对话需要麦克风和 WebRTC 支持。"],
  connectionTimedOut: ["Voice connection timed out.", "语音连接超时。"],
  connectionEnded: ["Voice connection ended.", "语音连接已断开。"],
  microphoneLost: ["Microphone disconnected.", "麦克风已断开。"],
  notCreated: ["Unable to create a voice connection.", "无法建立语音连接。"],
  computerOutdated: ["Update the execution computer to support voice.", "请更新执行电脑以支持语音。"],
  refused: ["Voice unavailable for this Codex account or version.", "此 Codex 账号或版本不支持语音。"],
} as const satisfies FailureTable;
