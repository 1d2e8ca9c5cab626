import type { LanguageModelMiddleware } from "ai";
import { refusesLength } from "../model-errors.ts";

type ModelCall = Parameters<NonNullable<LanguageModelMiddleware["wrapGenerate"]>>[0];

/** Less than any current model allows, and more than an answer takes. */
const roomyTokens = 32_000;

/**
 * Anthropic's protocol has a limit in every request. To models of other vendors the library allows so little that long
 * answers are cut.
 */
export const answerRoom: LanguageModelMiddleware = {
  wrapStream: ({ model, params }) => askWithRoom(model, params, (changed) => model.doStream(changed)),
  wrapGenerate: ({ model, params }) => askWithRoom(model, params, (changed) => model.doGenerate(changed)),
};

const askWithRoom = async <Answer>(
  { provider, modelId }: ModelCall["model"],
  params: ModelCall["params"],
  ask: (params: ModelCall["params"]) => PromiseLike<Answer>,
): Promise<Answer> => {
  const isLeftToLibrary = !provider.startsWith("anthropic") || modelId.includes("claude-");
  if (isLeftToLibrary || params.maxOutputTokens !== undefined) return ask(params);
  try {
    return await ask({ ...params, maxOutputTokens: roomyTokens });
  } catch (error) {
    if (!refusesLength(error)) throw error;
    return ask(params);
  }
};
