import type { FailureTable } from "#engine/shared/failures.ts";

/** Speech to text. */
export const dictationFailures = {} as const satisfies FailureTable;
