import type { LanguageModelMiddleware } from "ai";
import { modelBaseName } from "#engine/models/model-ids.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";

// What vendors refuse of the requests that the client library makes between the steps of an answer.

/**
 * The library refers to what OpenAI has stored of the earlier steps. For many organizations and gateways nothing is, so it
 * has to send everything again.
 */
export const storingNothing: LanguageModelMiddleware = {
  transformParams: async ({ params }) => {
    if (!params.tools?.some(({ type }) => type === "function")) return params;
    const { openai } = params.providerOptions ?? {};
    return { ...params, providerOptions: { ...params.providerOptions, openai: { ...openai, store: false } } };
  },
};

/** Claude may write an empty line before it calls a tool, and then refuses to get it back. */
export const withoutBlankTexts: LanguageModelMiddleware = {
  transformParams: async ({ params }) => ({
    ...params,
    prompt: params.prompt.map((message) =>
      message.role === "assistant"
        ? { ...message, content: message.content.filter((part) => part.type !== "text" || part.text.trim()) }
        : message,
    ),
  }),
};

/**
 * Once DeepSeek and Kimi are offered tools, they refuse a conversation with an answer that has no thoughts. A blank is
 * enough, where an empty text might count as none.
 */
export const withThoughts = (body: Readonly<Record<string, unknown>>): Record<string, unknown> => {
  const { model, tools, messages } = body;
  if (!tools || !Array.isArray(messages) || !/^(?:deepseek|kimi)/.test(modelBaseName(String(model)))) return body;
  return {
    ...body,
    messages: messages.map((message: unknown) =>
      isPlainObject(message) && message.role === "assistant" ? { reasoning_content: " ", ...message } : message,
    ),
  };
};
