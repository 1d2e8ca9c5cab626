import type { ModelTool } from "#engine/context/codebase/model-tool.ts";
import type { EffortChoice } from "#engine/models/effort/effort-levels.ts";
import type { ProviderConfig, ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import type { SourceLink, TokenUsage } from "#engine/shared/event-hub.ts";
import type { Failure } from "#engine/shared/failures.ts";

/** Calls models. Every failure comes back in words for the user. */
export interface ModelClient {
  /** Has what calls to the provider need loaded early. They need not wait for it. */
  prepare(provider: ProviderConfig): void;
  /** Resolves when the turn is over, after exactly one of `onDone` and `onError`. Fails only for want of its code. */
  streamModelTurn(request: StreamedTurnRequest): Promise<void>;
  generateModelTurn(request: ModelTurnRequest): Promise<ModelTurnResult>;
  generatePromptText(request: PromptRequest): Promise<string>;
  /** Fails only for want of its code: the model's failure is a result. */
  testProviderConnection(provider: ResolvedProviderConfig, modelId: string): Promise<ConnectionTest>;
}

export interface ModelTurnRequest {
  readonly provider: ResolvedProviderConfig;
  readonly modelId: string;
  readonly messages: readonly ChatMessage[];
  readonly abortSignal?: AbortSignal | undefined;
  readonly webSearch?: boolean | undefined;
  readonly thinkingEnabled?: boolean | undefined;
  readonly reasoningEffort?: EffortChoice | undefined;
  readonly tools?: readonly ModelTool[] | undefined;
  readonly toolCwd?: string | undefined;
  /** One-shot turns only. */
  readonly maxOutputTokens?: number | undefined;
}

export interface StreamedTurnRequest extends ModelTurnRequest {
  readonly callbacks: TurnCallbacks;
}

export interface TurnCallbacks {
  onDelta(text: string): void;
  onReasoningDelta?(text: string): void;
  onDone(text: string, usage: TokenUsage | undefined, sources: readonly SourceLink[]): void;
  onError(error: Error): void;
}

export interface ModelTurnResult {
  /** May be blank. */
  readonly text: string;
  /** Absent when empty. */
  readonly reasoningText?: string;
  readonly usage: TokenUsage | undefined;
  readonly sources: readonly SourceLink[];
  /** Why the answer lacks its end, if it does. */
  readonly cut?: Failure | undefined;
}

/** Room for an answer of a few words. Many models think first, and what they think counts. */
export const briefAnswerTokens = 2_000;

/** One message to a model, and its whole answer as text. */
export interface PromptRequest
  extends Pick<ModelTurnRequest, "provider" | "modelId" | "abortSignal" | "maxOutputTokens" | "reasoningEffort"> {
  readonly prompt: string;
}

export interface ConnectionTest {
  readonly ok: boolean;
  readonly message: string;
  /** Where a call was tried and failed. */
  readonly fault?: ConnectionFault;
}

export type ConnectionFault =
  "no-key" | "key" | "forbidden" | "limit" | "model" | "not-found" | "down" | "unreachable" | "silent";

export interface ChatMessage {
  readonly role: "system" | "user" | "assistant";
  readonly content: string | readonly MessagePart[];
}

export type MessagePart = TextPart | FilePart;

export interface TextPart {
  readonly type: "text";
  readonly text: string;
}

export interface FilePart {
  readonly type: "file";
  readonly data: Uint8Array;
  readonly mediaType: string;
  readonly filename: string;
}
