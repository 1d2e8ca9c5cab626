import { turnFailures } from "#engine/language/failures/turn-failures.ts";
import type { Failure } from "#engine/shared/failures.ts";

/** What the vendors call an end that came too early. Whatever else they say is an ordinary one. */
const earlyEnds: readonly (readonly [reason: RegExp, failure: Failure])[] = [
  [
    /^(?:length|model_length|max_tokens|max_output_tokens|model_context_window_exceeded|continuation)$/i,
    turnFailures.answerCut,
  ],
  [
    /^(?:content_filter|refusal|sensitive|(?:image_)?safety|recitation|language|blocklist|prohibited_content|spii)$/i,
    turnFailures.answerFiltered,
  ],
  // In small letters "other" is what some gateways make of any ordinary end that they don't know.
  [
    /^(?:error|abort|network_error|insufficient_system_resource|pause_turn|OTHER|MALFORMED_(?:FUNCTION_CALL|RESPONSE)|UNEXPECTED_TOOL_CALL|TOO_MANY_TOOL_CALLS|MISSING_THOUGHT_SIGNATURE)$/,
    turnFailures.answerAbandoned,
  ],
];

/** What the user is told of an answer that ended for this reason, in its vendor's word. Undefined for a whole answer. */
export const cutFor = (reason: unknown): Failure | undefined =>
  typeof reason === "string" ? earlyEnds.find(([early]) => early.test(reason))?.[1] : undefined;
