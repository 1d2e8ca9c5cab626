/*
 * Checks the ranking with made-up candidates: the order by how well they name the subject, the
 * removal of repeats, the new ids, and the two cases in which nothing names it.
 */
import { expect, test } from "vitest";
import type { MediaSubject } from "../media-plan.ts";
import { rankMediaCandidates } from "./candidate-ranking.ts";

const subject: MediaSubject = { entity: "jet engine", aliases: ["turbofan"], depiction: "any", hints: ["cutaway"] };

/**
 * The id is left empty because ranking assigns its own.
 */
const candidate = (title: string, fileTitle = `File:${title}.jpg`, tags: readonly string[] = []) =>
  ({ id: "", kind: "image", title, fileTitle, result: { tags } }) as const;

test("the candidates that name the subject best come first, and each file comes once", () => {
  const ranked = rankMediaCandidates(
    [
      candidate("Harbour"),
      candidate("Engine of a ferry"),
      candidate("Hall 3", "File:Hall 3.jpg", ["jet engine"]),
      candidate("Engine of a jet"),
      candidate("Jet engines at dawn"),
      candidate("Old jet engine"),
      candidate("Old jet engine, cutaway"),
      candidate("Jet engine"),
      candidate("The same again", "File:jet_Engine.JPG"),
      candidate("Turbofan"),
      candidate("No file", "Jet engine"),
    ],
    subject,
  );
  // Turbofan narrowly beats Jet engine because its word is rarer: about 2.61 against 2.58 in
  // weight, with the other parts equal. Harbour scores 1 and comes ninth, past the limit of eight.
  expect(ranked.map(({ id, title }) => `${id} ${title}`)).toEqual([
    "c1 Turbofan",
    "c2 Jet engine",
    "c3 Hall 3",
    "c4 Old jet engine, cutaway",
    "c5 Old jet engine",
    "c6 Jet engines at dawn",
    "c7 Engine of a jet",
    "c8 Engine of a ferry",
  ]);
  // A candidate that names nothing is still kept when there is room.
  expect(rankMediaCandidates([candidate("Harbour")], { ...subject, aliases: [] })).toHaveLength(1);
  // This entity leaves no words to compare, so nothing is returned.
  expect(rankMediaCandidates([candidate("Harbour")], { ...subject, entity: "the picture", aliases: [] })).toEqual([]);
});
