/*
 * Writes turns as rows of the nodes table: a full row when a turn begins, the changing columns
 * when it has ended, and a closing status for cards that lost their agent. The first two share one
 * function for the columns that change, so both writes fill them alike. Each query passes through
 * a helper that turns a returned error into a thrown one.
 */
import type { BackendClient } from "#engine/backend/http/backend-client.ts";
import { encodeNodeUsage, liveTurnMarks } from "#engine/store/records/node-usage.ts";
import type { Turn } from "./turn.ts";

/** The cards in the account's tables, from which its devices take them. */
export class CloudCards {
  readonly #client: BackendClient;

  constructor(client: BackendClient) {
    this.#client = client;
  }

  /**
   * Agents awaits this before it registers the turn and starts the work, so a failed insert leaves
   * no agent running without a card.
   */
  async add(turn: Turn): Promise<void> {
    const { id, canvasId, parentId, model, providerId, createdAt } = turn;
    const row = {
      id,
      canvas_id: canvasId,
      parent_id: parentId,
      model,
      provider_id: providerId,
      created_at: createdAt,
      ...changingColumns(turn),
    };
    await failOnError(this.#client.from("nodes").insert(row));
  }

  /** Leaves alone what the user's devices write, such as the card's place. A card that they have deleted stays so. */
  async update(turn: Turn): Promise<void> {
    await failOnError(this.#client.from("nodes").update(changingColumns(turn)).eq("id", turn.id));
  }

  /** Those of these cards that still run have lost their agent. */
  async endLost(ids: readonly string[]): Promise<void> {
    if (ids.length === 0) return;
    const end = {
      status: "error",
      error: "电脑上的应用已关闭 / The app on the computer was closed",
      updated_at: Date.now(),
    };
    // The status filter protects cards that have finished: their own status and error stay as they
    // are.
    await failOnError(this.#client.from("nodes").update(end).in("id", ids).eq("status", "streaming"));
  }
}

const changingColumns = (turn: Turn) => {
  const { userMessage, assistantMessage, reasoningMessage, status, error, attachments, createdAt } = turn;
  const inputTokens = tokenCount(userMessage);
  const outputTokens = tokenCount(reasoningMessage + assistantMessage);
  const tokens = { inputTokens, outputTokens, totalTokens: inputTokens + outputTokens };
  const marks = { ...liveTurnMarks, _mos_origin_platform: turn.message.origin ?? "mobile" };
  // The duration is taken at the moment of writing, so it is close to zero on insert and spans the
  // turn on update.
  const notes = { thinkingEnabled: true, reasoningMessage, durationMs: Date.now() - createdAt };
  return {
    user_message: userMessage,
    assistant_message: assistantMessage,
    status,
    error,
    usage_json: JSON.stringify(encodeNodeUsage(tokens, notes, marks)),
    attachments_json: attachments.length > 0 ? JSON.stringify(attachments) : null,
    updated_at: Date.now(),
  };
};

/**
 * An estimate of four characters to a token, rounded up: 10 characters count as 3, an empty text
 * as 0.
 */
const tokenCount = (text: string): number => Math.ceil(text.length / 4);

const failOnError = async (
  query: PromiseLike<{ readonly error: { readonly message: string } | null }>,
): Promise<void> => {
  const { error } = await query;
  if (error) throw new Error(error.message);
};
