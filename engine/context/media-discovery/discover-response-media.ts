import { anySignal, withTimeout } from "#engine/shared/async.ts";
import { maxResponseMedia, type ResponseMediaItem } from "#engine/store/records/response-media.ts";
import { Budget } from "./budget.ts";
import { type AskModel, type DiscoveryRun, startRun } from "./discovery-run.ts";
import { isMediaRequired } from "./media-intent.ts";
import { buildMediaPlanPrompt, isSamePlan, type MediaPlan, type MediaTexts, parseMediaPlan } from "./media-plan.ts";
import { type FoundMedia, selectSubjectMedia } from "./media-selection.ts";
import { Openverse } from "./search/openverse.ts";

export interface MediaDiscoveryRequest extends MediaTexts {
  /** There must be a picture, whatever the model thinks of it. */
  readonly mediaRequired?: boolean;
  readonly abortSignal: AbortSignal;
  /** Plans what to look for. */
  readonly decide: AskModel;
  /** Chooses among what was found. */
  readonly select: AskModel;
  /** Asks the collection that has the pictures. */
  readonly fetch: typeof fetch;
}

const maxRunMs = 30_000;
const pageOpenverse = new Openverse();

/**
 * Looks for one to three free pictures that show what an answer explains. Fails when its time is up, when it is stopped, or
 * when the catalogue cannot be asked.
 */
export const discoverResponseMedia = (
  { decide, select, fetch, abortSignal, mediaRequired, ...texts }: MediaDiscoveryRequest,
  openverse = pageOpenverse,
): Promise<readonly ResponseMediaItem[]> => {
  const isRequired = mediaRequired === true || isMediaRequired(texts.userMessage);
  return withTimeout(
    (timeLimit) => {
      const run = startRun({ texts, select, openverse, fetch, signal: anySignal(abortSignal, timeLimit) });
      return planAndCollect(run, decide, isRequired);
    },
    maxRunMs,
    "media discovery timeout",
  );
};

/** A model that plans nothing is asked once more, and so is one whose plan found nothing. */
const planAndCollect = async (
  run: DiscoveryRun,
  decide: AskModel,
  isRequired: boolean,
): Promise<readonly ResponseMediaItem[]> => {
  const prompt = buildMediaPlanPrompt(run.texts, isRequired);
  const askForPlan = async (...more: readonly string[]): Promise<MediaPlan | null> => {
    run.signal.throwIfAborted();
    const answer = await decide([prompt, ...more].join("\n"), run.signal);
    run.signal.throwIfAborted();
    return parseMediaPlan(answer);
  };

  const plan = (await askForPlan()) ?? (isRequired ? await askForPlan(planMissing) : null);
  if (!plan) return [];
  const { media, candidateCount } = await collectPlanMedia(plan, run);
  if (media.length > 0) return media;
  const nothingFound = `The previous plan ${JSON.stringify(plan)} returned no verified relevant licensed media after ${candidateCount} metadata candidates.`;
  const newPlan = await askForPlan(nothingFound, replanOnce);
  return newPlan && !isSamePlan(newPlan, plan) ? (await collectPlanMedia(newPlan, run)).media : [];
};

const planMissing =
  "The previous output did not satisfy REQUIRED. Return a valid MEDIA_PLAN JSON object with kind image or gif and at least one canonical entity subject.";
const replanOnce =
  "Replan once using the shortest exact canonical English encyclopedia entity and genuine aliases. Remove explanatory context from entity, preserve every identity-changing qualifier, and return only valid MEDIA_PLAN JSON.";

const searchesPerPlan = 8;
const searchesPerSubject = 4;

/** Of two subjects the one that is found counts, also when the other cannot be searched for. */
const collectPlanMedia = async ({ kind, subjects }: MediaPlan, run: DiscoveryRun): Promise<FoundMedia> => {
  const maxItems = kind === "gif" || subjects.length > 1 ? 1 : maxResponseMedia;
  const planSearches = new Budget(searchesPerPlan, run.searches);
  const media: ResponseMediaItem[] = [];
  let candidateCount = 0;
  for (const [index, subject] of subjects.entries()) {
    const share = Math.floor(planSearches.left / (subjects.length - index));
    const searches = new Budget(Math.min(searchesPerSubject, share), planSearches);
    try {
      const found = await selectSubjectMedia({ kind, subject, maxItems, searches }, run);
      candidateCount += found.candidateCount;
      media.push(...found.media.filter(({ url }) => !media.some((taken) => taken.url === url)));
    } catch (error) {
      if (run.signal.aborted || media.length === 0) throw error;
      console.warn("Only a part of the pictures was found", error);
    }
  }
  return { media, candidateCount };
};
