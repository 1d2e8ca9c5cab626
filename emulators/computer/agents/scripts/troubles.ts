import { type ComputerFaults, never } from "../../computer-faults.ts";

export interface Trouble {
  /** In Chinese and in English. */
  readonly help: readonly [string, string];
  readonly faults: (value: string) => Partial<ComputerFaults>;
}

const spoiled = ["digest", "size", "limit", "key"] as const;

/** The faults that a message can ask for, as "!name 30 value". */
export const troubles: ReadonlyMap<string, Trouble> = new Map<string, Trouble>([
  ["offline", { help: ["电脑离线", "The computer is offline."], faults: () => ({ isOffline: true }) }],
  [
    "frozen",
    { help: ["电脑在线但不接收指令", "It is there, but takes no commands."], faults: () => ({ isFrozen: true }) },
  ],
  [
    "stuck",
    { help: ["接收指令但从不完成", "It takes commands and never finishes them."], faults: () => ({ delayMs: never }) },
  ],
  [
    "slow",
    {
      help: ["每条指令先等 5000 毫秒", "Each command waits for 5000 milliseconds first."],
      faults: (value) => ({ delayMs: Number(value) || 5_000 }),
    },
  ],
  [
    "silent",
    {
      help: ["执行但不回报结果", "It does what it is told, but does not report back."],
      faults: () => ({ isSilent: true }),
    },
  ],
  [
    "deaf",
    {
      help: ["第一次停止无效", "The first stop has no effect."],
      faults: (value) => ({ ignoredStops: Number(value) || 1 }),
    },
  ],
  [
    "refuse",
    {
      help: ["拒绝所有指令，可附原因", "It refuses all commands, with the words that follow."],
      faults: (value) => ({ refusal: value || "磁盘已满 / The disk is full" }),
    },
  ],
  [
    "disconnected",
    {
      help: ["Agent 未连接，需要先准备", "Its agents must be connected first."],
      faults: () => ({ isDisconnected: true }),
    },
  ],
  [
    "old",
    {
      help: ["旧版应用：缺少所列字段，如 `sideChat`", "An old app that lacks the fields named, such as `sideChat`."],
      faults: (value) => ({ unknownFields: value.split(/[\s,]+/) }),
    },
  ],
  [
    "spoiled",
    {
      help: [
        "传输的文件有误：`digest`、`size`、`limit` 或 `key`",
        "Files arrive wrong: `digest`, `size`, `limit` or `key`.",
      ],
      faults: (value) => ({ spoiledFiles: spoiled.find((known) => known === value) ?? "digest" }),
    },
  ],
  ["odd", { help: ["面板和列表内容异常", "Its panels and lists are strange."], faults: () => ({ isOdd: true }) }],
]);
