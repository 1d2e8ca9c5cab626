import { pickText } from "#engine/language/language-store.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { setBanner } from "#ui/store/app-store.ts";

/** A handler of failures that says in the banner what was tried and why it failed, unless nobody waits any more. */
export const reportFailure =
  (signal: AbortSignal, chinese: string, english: string) =>
  (error: unknown): void => {
    if (!signal.aborted) setBanner(pickText(`${chinese}:`, `${english}: `) + messageOf(error));
  };
