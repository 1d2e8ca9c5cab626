import { messageOf } from "#engine/shared/errors.ts";

/** A failure's message without the wrapping that a call across processes puts around it. */
export const cleanErrorMessage = (error: unknown): string =>
  messageOf(error).replace(/^Error invoking remote method '[^']*': (?:Error: )?/, "");
