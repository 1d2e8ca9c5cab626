import type { CodexGoal } from "#engine/remote/commands/envelope.ts";
import { validateGoal } from "#engine/remote/commands/validate-requests.ts";

/** The text as a goal; null when it cannot be one. */
export const goalOf = (text: string): CodexGoal | null => {
  try {
    return validateGoal({ objective: text });
  } catch {
    return null;
  }
};
