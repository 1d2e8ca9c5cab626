import type { Language } from "#engine/shared/language-choice.ts";

/** The language that a client prefers, for what says it in no other way. */
export const languageOfRequest = (request: Request): Language =>
  /^\s*zh/i.test(request.headers.get("accept-language") ?? "") ? "zh-CN" : "en";
