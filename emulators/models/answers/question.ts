/** What a model call asks, whatever protocol it came by. */
export interface Question {
  readonly model: string;
  /** All instructions, joined with blank lines. */
  readonly system: string;
  readonly turns: readonly Turn[];
  readonly tools: readonly OfferedTool[];
  readonly webSearch: boolean;
  readonly thinking: boolean;
  readonly maxOutputTokens: number | null;
}

export type Turn =
  | { readonly role: "user"; readonly text: string; readonly files: readonly AttachedFile[] }
  | { readonly role: "assistant"; readonly text: string; readonly toolCalls: readonly ToolCall[] }
  | { readonly role: "tool"; readonly callId: string; readonly output: string };

export interface AttachedFile {
  /** "" where the protocol carries no name. */
  readonly name: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
}

export interface OfferedTool {
  readonly name: string;
  /** The JSON schema of the input. */
  readonly parameters: unknown;
}

export interface ToolCall {
  readonly id: string;
  readonly name: string;
  readonly input: Readonly<Record<string, unknown>>;
}

export interface Answer {
  /** "" unless the question asks for thinking. */
  readonly thinking: string;
  /** Null unless the question offers a web search. */
  readonly search: WebSearch | null;
  readonly text: string;
  readonly toolCalls: readonly ToolCall[];
  readonly finish: "stop" | "length" | "tool-calls";
  readonly usage: Usage;
}

export interface WebSearch {
  readonly query: string;
  readonly sources: readonly Source[];
}

export interface Source {
  readonly title: string;
  readonly url: string;
}

/** Tokens; the thinking counts in `output` too. */
export interface Usage {
  readonly input: number;
  readonly output: number;
  readonly thinking: number;
}
