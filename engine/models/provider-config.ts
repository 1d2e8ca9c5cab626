import type { ProviderType } from "./provider-types.ts";

/** As `memoryProviderId`: memory runs on the provider and model of the conversation itself. */
export const currentConversationScope = "__current_conversation__";

/** A provider as a model client needs it. */
export interface ProviderConfig {
  readonly id: string;
  readonly type: ProviderType;
  readonly name: string;
  readonly baseUrl?: string;
  /** The user's key; for a built-in provider the account's access token. Absent when there is none to use. */
  readonly apiKey?: string;
  readonly models: readonly string[];
  /** "bearer" for the built-in providers, which are reached through the backend's model proxy. */
  readonly authMode?: "bearer";
  /** Only on the built-in Ark providers: the models of their separate web-search call. */
  readonly webSearchModelIds?: readonly string[];
}

/** A provider that is ready for one model call. */
export interface ResolvedProviderConfig extends ProviderConfig {
  /** The concrete model ids to try for a model id, in order. */
  readonly modelFallbacks?: ReadonlyMap<string, readonly string[]>;
  readonly fetch?: typeof fetch;
}
