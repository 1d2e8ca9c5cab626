import { cloudOf } from "../../tests/cloud-canvases.ts";
import type { World } from "../../tests/whole-app.ts";

export interface FilledAccount {
  readonly email: string;
  /** Adds a card whose file is neither in the cloud nor on any device. */
  loseFile(): Promise<void>;
}

const cardsOnCanvas = 50;
const answer = "潮汐由月亮和太阳的引力引起。The sea rises twice a day. ".repeat(200).slice(0, 8_000);

/** An account as another phone has left it: its settings, and so many cards with long answers. */
export const fillAccount = async (world: World, cards: number): Promise<FilledAccount> => {
  const person = await world.backend.auth.accounts.create();
  const phone = await world.openPhone();
  await phone.signIn(person.email);
  await phone.workspace();
  await phone.page.close();

  const insert = await cloudOf(world, person);
  await insert("canvases", rowsOf(cards / cardsOnCanvas, canvasRow));
  await insert("nodes", rowsOf(cards, cardRow));
  return {
    email: person.email,
    loseFile: () => {
      const id = crypto.randomUUID();
      const file = { id, name: "lost.txt", mediaType: "text/plain", kind: "text", size: 9, file: `${id}.txt` };
      return insert("nodes", [{ ...cardRow(0), id, attachments_json: JSON.stringify([file]) }]);
    },
  };
};

const rowsOf = (length: number, row: (index: number) => object): readonly object[] =>
  Array.from({ length }, (_, index) => row(index));

const idOf = (index: number): string => `00000000-0000-4000-8000-${String(index).padStart(12, "0")}`;

const canvasRow = (index: number) => ({ id: idOf(index), title: `Tides ${index}`, created_at: 1, updated_at: 1 });

/** The times are shuffled, so that replies come before their parents as often as after them. */
const cardRow = (index: number) => ({
  id: idOf(index),
  canvas_id: idOf(Math.floor(index / cardsOnCanvas)),
  parent_id: index % cardsOnCanvas > 0 ? idOf(index - 1) : null,
  user_message: "Why?",
  assistant_message: `${index} ${answer}`,
  status: "done",
  created_at: 1,
  updated_at: 1 + ((index * 7_919) % 100_003),
});
