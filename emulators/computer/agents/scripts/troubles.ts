/*
 * Turns the name and value of a "!name 30 value" message into faults of the emulated computer,
 * with a help text in two languages beside each. The faults are functions because some depend on
 * the value; the others ignore it. Each returns only the fields that it changes, so the result has
 * to be laid over a complete set such as `noFaults`. Where a number is expected, nothing, zero or
 * a word gives the default: `slow` with "abc" waits 5000 ms, with "200" it waits 200.
 */
import { type ComputerFaults, never, voiceTroubles } from "../../computer-faults.ts";

export interface Trouble {
  /** In Chinese and in English. */
  readonly help: readonly [string, string];
  /** The value is what a message says behind the name and the seconds. */
  readonly faults: (value: string) => Partial<ComputerFaults>;
}

const trouble = (chinese: string, english: string, faults: Trouble["faults"]): Trouble => ({
  help: [chinese, english],
  faults,
});

/**
 * Feeds both the help text and the check of the value, so a word added here is explained and
 * accepted at once. A value outside the list counts as "digest".
 */
const spoiled = ["digest", "size", "limit", "key"] as const;

/** The faults that a message can ask for, as "!name 30 value". */
export const troubles: Readonly<Record<string, Trouble>> = {
  offline: trouble("电脑离线", "the computer is offline", () => ({ isOffline: true })),
  frozen: trouble("在线，但不接收指令", "it is there, but takes no commands", () => ({ isFrozen: true })),
  stuck: trouble("接收指令，但从不完成", "it takes commands and never finishes them", () => ({ delayMs: never })),
  slow: trouble("每条指令先等若干毫秒", "each command waits, for so many milliseconds", (value) => ({
    delayMs: Number(value) || 5_000,
  })),
  silent: trouble("执行指令，但不回报", "it does what it is told, but does not say so", () => ({ isSilent: true })),
  deaf: trouble("不理会头几次停止", "it does not heed the first stops", (value) => ({
    ignoredStops: Number(value) || 1,
  })),
  refuse: trouble("以所给文字拒绝一切", "it refuses everything with the words that follow", (value) => ({
    refusal: value || "磁盘已满 / The disk is full",
  })),
  disconnected: trouble("需要先连接 Agent", "its agents must be connected first", () => ({ isDisconnected: true })),
  old: trouble(
    "旧版应用，没有所列字段，如 `sideChat`",
    "its app is too old for fields such as `sideChat`",
    (value) => ({
      unknownFields: value.split(/[\s,]+/),
    }),
  ),
  spoiled: trouble(`传来的文件有误：${spoiled.join("、")}`, `files arrive wrong: ${spoiled.join(", ")}`, (value) => ({
    spoiledFiles: spoiled.find((known) => known === value) ?? "digest",
  })),
  voice: trouble(
    `语音对话有故障：${voiceTroubles.join("、")}`,
    `there is no talking to it: ${voiceTroubles.join(", ")}`,
    (value) => ({ voice: voiceTroubles.find((known) => known === value) ?? "refused" }),
  ),
  odd: trouble("面板和列表内容异常", "its panels and lists are strange", () => ({ isOdd: true })),
};
