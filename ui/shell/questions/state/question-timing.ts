/*
 * Works out whether a question set still takes answers, how many seconds are left, and which
 * Chinese and English texts say so. Everything is computed from the request and the time passed
 * in, so a caller must ask again with a newer time to see a countdown move. Two deadlines are kept
 * apart: expiresAt closes the set, whereas waitForAnswerUntil only ends the agent's waiting and
 * leaves the set open.
 */
import { agentNames } from "#ui/agent/agent-names.ts";
import type { UserInputRequest } from "#ui/store/app-state.ts";

type Text = readonly [chinese: string, english: string];
type Timed = Pick<UserInputRequest, "status" | "expiresAt" | "waitForAnswerUntil" | "answerDelivery">;

export const askerNames = { ...agentNames, chat: "Chat" } as const;

/**
 * A missing status counts as pending, and null in expiresAt means no expiry. At the very moment of
 * expiry the set is closed.
 */
export const isOpen = ({ status, expiresAt }: Timed, now: number): boolean =>
  (!status || status === "pending") && (expiresAt === null || expiresAt > now);

/** Whether the agent has gone on without the answer, which then waits for the turn's end. */
export const isQueued = (request: Timed, now: number): boolean =>
  request.answerDelivery === "queued" && waitSeconds(request, now) === 0;

/** When the last of its countdowns ends. */
export const lastDeadline = ({ expiresAt, waitForAnswerUntil }: Timed): number =>
  Math.max(expiresAt ?? 0, waitForAnswerUntil ?? 0);

export const stateText = (request: Timed, now: number): Text =>
  isOpen(request, now) ? ["等待你的回答", "Waiting for your answer"] : closedText(request);

/** Another device may have done what is left to do. */
export const closedText = ({ status }: Pick<Timed, "status">): Text => {
  // Any status besides these two reads as unanswered, including a pending one whose time has run
  // out.
  if (status === "answered") return ["已回答", "Answered"];
  return status === "skipped" ? ["已跳过", "Skipped"] : ["未回答", "Unanswered"];
};

/** How long an answer is waited for, and what happens then. */
export const timingText = (request: Timed, now: number): Text => {
  const { answerDelivery } = request;
  const seconds = secondsLeft(request, now);
  if (!isOpen(request, now)) {
    return [
      "该提问当前无法提交；内容仍保留，也可自行关闭。",
      "This question cannot currently accept answers. Its content stays available until you close it.",
    ];
  }
  // With a delivery mode the set outlives its countdown, so null seconds here mean that the wait
  // is over, not that there is no limit.
  if (answerDelivery) {
    return seconds !== null
      ? [
          `等待你的回答，剩余 ${seconds} 秒；超时后自动继续，问题仍会保留，也可以跳过并关闭。`,
          `Waiting for your answer: ${seconds}s remaining. Work resumes after the timeout, and the question stays available. You can also skip and close.`,
        ]
      : lateTexts[answerDelivery];
  }
  if (seconds === null) {
    return [
      "等待你的回答，不会自动超时；也可以跳过并关闭。",
      "Waiting for your answer without a timeout. You can also skip and close.",
    ];
  }
  return [
    `剩余 ${seconds} 秒，超时自动跳过，不代选答案。`,
    `${seconds}s remaining. Automatically skips without choosing an answer.`,
  ];
};

const lateTexts = {
  steer: [
    "等待时间已结束，AI 会继续执行。回答会追加到当前轮；如果本轮已结束，会继续新一轮对话。",
    "The wait has ended and AI will continue. Your answer will be appended to the current turn, or start a follow-up if it has finished.",
  ],
  queued: [
    "等待时间已结束，AI 会继续执行。问题保留到你回答或关闭；本轮结束后也可以回答并继续对话。",
    "The wait has ended and AI will continue. The question stays until answered or closed, even after the turn finishes.",
  ],
} as const satisfies Record<string, Text>;

/** Until the agent goes on without an answer; null when it has, or never will. */
export const secondsLeft = (request: Timed, now: number): number | null => {
  if (!isOpen(request, now)) return null;
  // Zero turns into null, which makes timingText go over to the late texts.
  if (request.answerDelivery) return waitSeconds(request, now) || null;
  // Never 0 here, since an open set expires later than now and the seconds are rounded up.
  return request.expiresAt === null ? null : secondsUntil(request.expiresAt, now);
};

/**
 * A missing deadline becomes time 0, long past, and so leaves no wait.
 */
const waitSeconds = ({ waitForAnswerUntil = 0 }: Timed, now: number): number => secondsUntil(waitForAnswerUntil, now);

/**
 * Rounded up, so 1,500 ms left show as 2 and a single one as 1; a time that has passed gives 0.
 */
const secondsUntil = (time: number, now: number): number => Math.max(0, Math.ceil((time - now) / 1_000));
