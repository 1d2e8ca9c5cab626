/** A function that a model may call during its answer. */
export interface ModelTool {
  readonly name: string;
  readonly description: string;
  /** The JSON schema of the input. */
  readonly parameters: Readonly<Record<string, unknown>>;
  execute(input: unknown, context: { readonly cwd: string; readonly abortSignal?: AbortSignal }): Promise<unknown>;
}
