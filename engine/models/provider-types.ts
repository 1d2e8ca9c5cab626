interface ProviderTypeFacts {
  /** The route of the model proxy whose models are named as here. */
  readonly route: string | null;
  /** Where such an API is asked without an address of the user's own; null where there is no such place to name. */
  readonly baseUrl: string | null;
}

/** The kinds of model API that a provider may speak. */
export const providerTypes = {
  openai: { route: "openai", baseUrl: "https://api.openai.com/v1" },
  anthropic: { route: "anthropic", baseUrl: "https://api.anthropic.com" },
  google: { route: "gemini", baseUrl: null },
  ollama: { route: null, baseUrl: "http://localhost:11434/v1" },
  "openai-compatible": { route: "ark", baseUrl: null },
} as const satisfies Readonly<Record<string, ProviderTypeFacts>>;

export type ProviderType = keyof typeof providerTypes;

/** Providers of other types come from later versions of the app. They are kept for them, and cannot be used here. */
export const isProviderType = (type: string): type is ProviderType => Object.hasOwn(providerTypes, type);
