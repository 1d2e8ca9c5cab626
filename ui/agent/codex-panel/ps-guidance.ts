/**
 * Turns an error message into advice in the reader's language. The patterns are tried from top to
 * bottom, the first match wins, and `otherwise` answers for the rest.
 */
type TextPicker = (chinese: string, english: string) => string;

/** What to do when the background tasks cannot be shown. Why that is, computers say in many ways. */
export const psGuidance = (message: string, t: TextPicker): string => {
  // Drops the pattern and passes on the two texts in the order that `t` takes them.
  const [, ...texts] = guidance.find(([reasons]) => reasons.test(message)) ?? otherwise;
  return t(...texts);
};

type Guidance = readonly [reasons: RegExp, chinese: string, english: string];

/**
 * Has a pattern only to fit the tuple; it is reached through `??`, not by matching.
 */
const otherwise: Guidance = [
  /^/,
  "请确认执行电脑在线且已连接 Codex，然后点击“刷新”重试。",
  "Make sure the execution computer is online and connected to Codex, then click Refresh to try again.",
];

/**
 * Order matters: "unsupported: select a card" fits two rows and gets the first one's advice.
 */
const guidance: readonly Guidance[] = [
  [
    /select.*(?:card|turn)|请先选择.*(?:方框|卡片)|选择.*Codex.*(?:方框|卡片)/is,
    "请先选择一张 Codex 会话卡片，再查看后台任务。",
    "Select a Codex conversation card first, then open background tasks.",
  ],
  [
    /update.*(?:computer|server)|method not found|unknown method|unsupported|更新执行电脑/is,
    "请更新执行电脑上的 App 和 Codex，再查看后台任务。",
    "Update the app and Codex on the execution computer, then open background tasks.",
  ],
  [
    /already exited|已退出|已结束/i,
    "此后台任务已结束，请刷新任务列表。",
    "This background task has ended. Refresh the task list.",
  ],
];
