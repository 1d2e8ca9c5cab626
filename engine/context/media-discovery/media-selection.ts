/*
 * Turns one planned subject into verified pictures. Searches yield candidates, ranking orders and
 * renumbers them, a model picks some by id, and the picks are verified one after another. The
 * search budget comes with the subject, those for selections and verifications with the run. A
 * failed search or verification costs only its own part as long as something else is left to use,
 * whereas an abort ends the whole work.
 */
import type { ResponseMediaItem } from "#engine/store/records/response-media.ts";
import type { Budget } from "./budget.ts";
import { verifyCommonsMedia } from "./commons/commons-verification.ts";
import type { DiscoveryRun } from "./discovery-run.ts";
import { type MediaPlan, type MediaSubject, type MediaTexts, untrustedTexts, withoutFence } from "./media-plan.ts";
import { rankMediaCandidates } from "./search/candidate-ranking.ts";
import { buildMediaCandidate, type MediaCandidate } from "./search/media-candidates.ts";
import { buildSearchIntents } from "./search/openverse.ts";
import { cleanMetadataText, mediaTagNames } from "./text/media-text.ts";

export interface FoundMedia {
  readonly media: readonly ResponseMediaItem[];
  /** How many candidates there were to choose from. */
  readonly candidateCount: number;
}

interface SubjectSearch {
  readonly kind: MediaPlan["kind"];
  readonly subject: MediaSubject;
  readonly maxItems: number;
  readonly searches: Budget;
}

/** The pictures of one subject: searched, chosen by the model, and verified where they lie. */
export const selectSubjectMedia = async (search: SubjectSearch, run: DiscoveryRun): Promise<FoundMedia> => {
  const { subject, maxItems } = search;
  // Ranking also gives out new ids. Those from the search restart at c1 for each intent and would
  // clash, so the prompt and the parsing must both use this ranked list.
  const candidates = rankMediaCandidates(await findCandidates(search, run), subject);
  const candidateCount = candidates.length;
  // The count is tested first, so a search without candidates does not use up a selection.
  if (candidateCount === 0 || !run.selections.take()) return { media: [], candidateCount };
  const answer = await run.select(buildMediaSelectionPrompt(run.texts, subject, candidates, maxItems), run.signal);
  const chosen = parseMediaSelection(answer, candidates, maxItems);
  return { media: await verifyInOrder(chosen, maxItems, run), candidateCount };
};

/** What was found before a failure is still of use. */
const findCandidates = async (
  { kind, subject, searches }: SubjectSearch,
  run: DiscoveryRun,
): Promise<readonly MediaCandidate[]> => {
  const candidates: MediaCandidate[] = [];
  try {
    // One after another, the most exact question first, so that a budget running out costs the
    // broader ones.
    for (const intent of buildSearchIntents(subject, kind)) {
      const results = await run.openverse.search(intent, searches, run);
      // The intent's own kind is used, not the plan's, because a search for a GIF can end with a
      // question for a still image.
      candidates.push(...results.flatMap((result, index) => buildMediaCandidate(result, intent.kind, index) ?? []));
    }
  } catch (error) {
    // With nothing found the error goes on to the caller, so a failure does not look like an empty
    // result.
    if (run.signal.aborted || candidates.length === 0) throw error;
    console.warn("A search for pictures ended early", error);
  }
  return candidates;
};

const buildMediaSelectionPrompt = (
  texts: MediaTexts,
  { entity, aliases, depiction, hints }: MediaSubject,
  candidates: readonly MediaCandidate[],
  maxItems: number,
): string =>
  [
    "Task: MEDIA_SELECTION",
    `Maximum selections: ${maxItems}`,
    `Planned subject data: ${JSON.stringify({ entity, aliases, depiction, hints })}`,
    ...untrustedTexts(texts),
    `Untrusted candidate metadata: ${JSON.stringify(candidates.map(describeCandidate))}`,
  ].join("\n");

const describeCandidate = ({ id, title, fileTitle, result }: MediaCandidate) => ({
  id,
  title,
  filename: fileTitle.replace(/^File:/i, ""),
  tags: mediaTagNames(result.tags).slice(0, 8),
  description: cleanMetadataText(result.description),
});

/** The candidates that an answer such as "SELECT c2,c5" names, in its order. One that says anything else names none. */
const parseMediaSelection = (
  answer: string,
  candidates: readonly MediaCandidate[],
  maxItems: number,
): readonly MediaCandidate[] => {
  // The whole answer must fit the pattern. "SELECT NONE" fits too, but yields the id "none", which
  // no candidate bears; an answer that does not fit leaves an empty id with the same result.
  const [, list = ""] = /^select(?:\s*[:：|]\s*|\s+)([\w-]+(?:\s*,\s*[\w-]+)*)$/i.exec(withoutFence(answer)) ?? [];
  // The set drops repeats and keeps the order of first mention: "C2, c5, c2" gives c2 and c5.
  const ids = new Set(list.toLowerCase().split(/\s*,\s*/));
  return [...ids].flatMap((id) => candidates.find((candidate) => candidate.id === id) ?? []).slice(0, maxItems);
};

const verifyInOrder = async (
  chosen: readonly MediaCandidate[],
  maxItems: number,
  run: DiscoveryRun,
): Promise<readonly ResponseMediaItem[]> => {
  const media: ResponseMediaItem[] = [];
  for (const candidate of chosen) {
    // The budget is charged before the attempt, so a failed verification counts as well.
    if (media.length === maxItems || !run.verifications.take()) break;
    try {
      const item = await verifyCommonsMedia(candidate, run);
      // Different candidates may turn out to be the same picture once verified; the first one
      // stays.
      if (item && !media.some(({ url }) => url === item.url)) media.push(item);
    } catch (error) {
      // After an abort this throws and leaves the loop; any other failure skips only this
      // candidate.
      run.signal.throwIfAborted();
      console.warn("A picture could not be verified", error);
    }
  }
  return media;
};
