import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import {
  type ClaudeReference,
  type CodexGoal,
  claudeReferenceKinds,
  type ReviewTarget,
  referenceLengths,
  type SessionHistoryRequest,
  type TurnCommand,
} from "./envelope.ts";
import { assert, isOneOf, isPlainText, isWholeNumber } from "./value-checks.ts";

/** For file references of one message. */
export const maxReferences = 32;
const longestGoal = 4_000;
const longestReviewArgument = 512;
const longestReviewInstructions = 16_000;

export function validateSessionHistoryRequest(value: unknown): asserts value is SessionHistoryRequest {
  assert(
    isPlainObject(value) && isOneOf(["list", "read", "import"], value.kind) && isOneOf(["cli", "app"], value.source),
    "Invalid session history request",
  );
  const { kind, sessionId, cursor, searchTerm, archived, updatedAt } = value;
  const isSession = typeof sessionId === "string" && /^[A-Za-z0-9_-]{1,200}$/.test(sessionId);
  assert(kind === "list" || isSession, "Invalid session identifier");
  assert(isQueryText(cursor, 16_000) && isQueryText(searchTerm, 500), "Invalid history query");
  assert(archived === undefined || typeof archived === "boolean", "Invalid archive filter");
  assert(
    updatedAt === undefined || (Number.isFinite(updatedAt) && Number(updatedAt) >= 0),
    "Invalid history timestamp",
  );
}

const isQueryText = (value: unknown, longest: number): boolean =>
  value === undefined || (typeof value === "string" && value.length <= longest);

export const validateTurnCommand = (value: unknown): TurnCommand => {
  assert(isPlainObject(value), "Invalid Codex command");
  const { type, target } = value;
  if (type === "init" || type === "compact") return { type };
  assert(type === "review" && isPlainObject(target), "Invalid review target");
  return { type, target: validateReviewTarget(target) };
};

const validateReviewTarget = (target: Readonly<Record<string, unknown>>): ReviewTarget => {
  const { type, baseBranch, sha, title, instructions } = target;
  switch (type) {
    case "uncommittedChanges":
      return { type };
    case "baseBranch":
      return { type, baseBranch: reviewArgument(baseBranch) };
    case "commit":
      return { type, sha: reviewArgument(sha), title: title ? reviewArgument(title) : undefined };
    case "custom":
      return { type, instructions: reviewArgument(instructions, longestReviewInstructions) };
    default:
      throw createError(remoteFailures.reviewTargetInvalid);
  }
};

const reviewArgument = (value: unknown, longest = longestReviewArgument): string => {
  assert(isPlainText(value, longest) && value.trim(), "Invalid review argument");
  return value.trim();
};

/** Copies of the references; none when the value is absent. */
export const validateClaudeReferences = (value: unknown): readonly ClaudeReference[] => {
  if (value === undefined) return [];
  const message = "Invalid Claude references";
  const longest = referenceLengths["claude-code"];
  assert(Array.isArray(value) && value.length <= maxReferences, message);
  return value.map((item: unknown) => {
    assert(isPlainObject(item), message);
    const { kind, name, path } = item;
    assert(isOneOf(claudeReferenceKinds, kind), message);
    assert(typeof name === "string" && name && name.length <= longest.name, message);
    assert(isPlainText(path, longest.path) && path, message);
    return { kind, name, path };
  });
};

/** Also asked by the interface before it offers to send a goal. */
export const validateGoal = (value: unknown): CodexGoal => {
  assert(isPlainObject(value), "Invalid Codex goal.");
  const { tokenBudget } = value;
  const objective = typeof value.objective === "string" ? value.objective.trim() : "";
  // Counted as a reader would: an emoji is one character.
  assert(objective && Array.from(objective).length <= longestGoal, "Goal must contain 1–4000 characters.");
  assert(tokenBudget === undefined || isWholeNumber(tokenBudget, 1), "Goal token budget must be a positive integer.");
  return { objective, tokenBudget };
};
