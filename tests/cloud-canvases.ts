import { createBackendClient } from "#engine/backend/http/backend-client.ts";
import { openAiProviderId } from "#engine/models/built-in/provider-table.ts";
import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";
import type { Person, World } from "./whole-app.ts";

export interface CloudCard {
  readonly question: string;
  readonly answer: string;
  /** The parent's place in the list. */
  readonly parent: number | null;
  /** Nobody was asked: the question is the text of a note. */
  readonly isNote?: boolean;
}

export type InsertRows = (table: string, rows: readonly object[]) => Promise<void>;

const rowsAtOnce = 500;

/** Writes into somebody's cloud as another device of theirs would. */
export const cloudOf = async ({ backend }: World, person: Person): Promise<InsertRows> => {
  const { access_token: token } = await backend.auth.openSession(person);
  const client = createBackendClient({
    url: backendBaseUrl,
    apiKey: backendAnonKey,
    accessToken: async () => token,
    fetch: async (input, init) => backend.handle(new Request(input, init)),
  });
  return async (table, rows) => {
    for (let start = 0; start < rows.length; start += rowsAtOnce) {
      const { error } = await client.from(table).insert(rows.slice(start, start + rowsAtOnce));
      if (error) throw new Error(error.message);
    }
  };
};

/** A canvas of finished turns that nobody has moved. Answers its id and those of its cards. */
export const addCloudCanvas = async (insert: InsertRows, title: string, cards: readonly CloudCard[]) => {
  const canvasId = crypto.randomUUID();
  const cardIds = cards.map((): string => crypto.randomUUID());
  await insert("canvases", [{ id: canvasId, title, created_at: 1, updated_at: Date.now() }]);
  await insert(
    "nodes",
    cards.map(({ question, answer, parent, isNote }, index) => ({
      id: cardIds[index],
      canvas_id: canvasId,
      parent_id: parent === null ? null : cardIds[parent],
      user_message: question,
      assistant_message: answer,
      provider_id: isNote ? "" : openAiProviderId,
      model: isNote ? "" : "gpt-6-luna",
      status: "done",
      created_at: index + 1,
      updated_at: index + 1,
    })),
  );
  return { canvasId, cardIds };
};

/** Twenty-five talks side by side, which go on from the same question. */
export const manyCards = (count: number): readonly CloudCard[] =>
  Array.from({ length: count }, (_, index) => ({
    question: `Question ${index}: how long a window does the tide leave the ferry?`,
    answer: "The moon pulls the sea, and so the water rises twice a day. ".repeat(2 + (index % 7) * 5),
    parent: index === 0 ? null : Math.max(0, index - 25),
  }));
