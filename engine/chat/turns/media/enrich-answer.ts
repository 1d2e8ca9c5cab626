/*
 * Looks for pictures that suit an answer and stores them with its card, in two stages. The search
 * works from the text written so far and tells its outcome at once; storing waits until the
 * complete answer is saved. The answering model does the planning, and the tokens of those calls
 * are added up and stored with the card even if no picture turned up. An abort during the search
 * or the wait for the answer is thrown, while other failures of search or storage come back as a
 * status.
 */
import {
  discoverResponseMedia,
  type MediaDiscoveryRequest,
} from "#engine/context/media-discovery/discover-response-media.ts";
import type { AskModel } from "#engine/context/media-discovery/discovery-run.ts";
import { mediaPlannerSystemPrompt } from "#engine/context/media-discovery/media-plan.ts";
import { deriveMediaSubject } from "#engine/context/media-discovery/visual-subject.ts";
import type { ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import { introducedFetch } from "#engine/platform/web-view-http.ts";
import { untilAborted } from "#engine/shared/async.ts";
import type { NodeMediaStatusEvent, TokenUsage } from "#engine/shared/event-hub.ts";
import { addUsage } from "#engine/store/records/node-usage.ts";
import type { NodeView } from "#engine/store/records/record-views.ts";
import type { ResponseMediaItem } from "#engine/store/records/response-media.ts";
import type { AncestorTurn } from "#engine/store/repository/card-subtrees.ts";
import { briefAnswerTokens } from "../../client/model-turn.ts";
import type { ChatServices } from "../chat-services.ts";
import { mediaFailureReason } from "./media-failure-reason.ts";

/** A turn whose answer is to have pictures. */
export interface PicturedTurn {
  readonly card: NodeView;
  readonly provider: ResolvedProviderConfig;
  /**
   * What the search goes by. It may lack the end of the answer, so storing uses the text of
   * MarkedAnswer instead.
   */
  readonly answerSoFar: string;
  /** The turn above. */
  readonly parent: AncestorTurn | undefined;
}

export interface MarkedAnswer {
  readonly text: string;
  /** Where the model wants a picture, if it says so. */
  readonly cueOffset: number | undefined;
}

export type MediaStatus = Omit<NodeMediaStatusEvent, "nodeId">;

interface EnrichmentTerms {
  /** Resolves when the answer is complete and saved. */
  readonly answer: Promise<MarkedAnswer>;
  readonly signal: AbortSignal;
  /**
   * A function, because a deletion can be announced or taken back while this runs; it is asked
   * before and after storing.
   */
  readonly isStaged: () => boolean;
  /**
   * Called once, when the search is over. The final status is returned, not told.
   */
  readonly tell: (status: MediaStatus) => void;
}

type MediaServices = Pick<ChatServices, "models" | "repo" | "events" | "platform">;

/**
 * Finds pictures while the answer may still be written, then puts them into its card. Returns how it ended, and fails when
 * it is stopped.
 */
export const enrichAnswer = async (
  turn: PicturedTurn,
  services: MediaServices,
  { answer, signal, isStaged, tell }: EnrichmentTerms,
): Promise<MediaStatus> => {
  const planner = createPlanner(turn, services.models);
  const subject = visualSubjectOf(turn);
  // One ask serves for planning and choosing, so both add to the same token count.
  const { media, ...end } = await findMedia(turn, subject, {
    decide: planner.ask,
    select: planner.ask,
    fetch: introducedFetch(services.platform.http),
    abortSignal: signal,
  });
  // The search may return normally although it was stopped meanwhile; without this, a stopped
  // search would still be told as ready.
  signal.throwIfAborted();
  // Found pictures are not in the card yet, hence "ready". With two items this tells "ready", and
  // "found" is returned only after they are stored.
  tell(end.status === "found" ? { status: "ready" } : end);

  const { text, cueOffset } = await untilAborted(answer, signal);
  const usage = planner.usage();
  // The tokens count, also where nothing was found.
  if (media.length === 0 && !usage) return end;
  // While a deletion is undecided nothing is written, and pictures and tokens are dropped.
  if (isStaged()) return { status: "idle" };
  const nodeId = turn.card.id;
  // All items share one anchor and one offset, and either may be undefined. With no pictures but
  // some usage the list is empty, and the call below stores the tokens alone.
  const placed = media.map((item) => ({ ...item, placementAnchor: subject, placementOffset: cueOffset }));
  try {
    const card = await services.repo.enrichNodeResponseMedia(nodeId, {
      expectedAnswer: text,
      media: placed,
      usage,
      signal,
    });
    // A stop or an announced deletion can arrive during the storing, so both are checked again
    // before anyone is told.
    if (!card || signal.aborted || isStaged()) return { status: "idle" };
    tellOfCard(card, services.events);
    return end;
  } catch (error) {
    console.warn("Response media persistence failed", { nodeId, reason: "persist" }, error);
    // Replaces the outcome of the search: pictures that were found but not stored count as failed.
    return { status: "failed", reason: "persist" };
  }
};

const visualSubjectOf = ({ card, parent }: PicturedTurn): string | undefined =>
  deriveMediaSubject({
    userMessage: card.userMessage,
    parentUserMessage: parent?.userMessage,
    parentContext: parent?.assistantMessage,
  });

type FoundMedia = MediaStatus & { readonly media: readonly ResponseMediaItem[] };

const findMedia = async (
  { card, answerSoFar }: PicturedTurn,
  visualSubject: string | undefined,
  asking: Pick<MediaDiscoveryRequest, "decide" | "select" | "fetch" | "abortSignal">,
): Promise<FoundMedia> => {
  const texts = { userMessage: card.userMessage, assistantMessage: answerSoFar, visualSubject };
  try {
    const media = await discoverResponseMedia({ ...texts, ...asking, mediaRequired: true });
    return { status: media.length > 0 ? "found" : "empty", media };
  } catch (error) {
    // Comes first, so that a stop leaves as an abort and is neither logged nor reported as a
    // failed search.
    asking.abortSignal.throwIfAborted();
    const reason = mediaFailureReason(error);
    console.warn("Response media discovery failed", { nodeId: card.id, reason }, error);
    return { status: "failed", reason, media: [] };
  }
};

/** The model that answers also plans and chooses the pictures, in calls of a few words. */
const createPlanner = ({ card, provider }: PicturedTurn, models: ChatServices["models"]) => {
  // Stays null if no call succeeds; with no pictures either, enrichAnswer then returns without
  // touching the card.
  let usage: TokenUsage | null = null;
  const ask: AskModel = async (prompt, abortSignal) => {
    const turn = await models.generateModelTurn({
      provider,
      modelId: card.model,
      messages: [
        { role: "system", content: mediaPlannerSystemPrompt },
        { role: "user", content: prompt },
      ],
      abortSignal,
      maxOutputTokens: briefAnswerTokens,
      reasoningEffort: "off",
    });
    // Reached only when the call succeeded. Nothing is awaited between reading and writing the
    // sum, so overlapping calls lose no tokens.
    usage = addUsage(usage, turn.usage);
    return turn.text;
  };
  return { ask, usage: () => usage };
};

/** As at the end of its turn, which listeners take for an update. */
const tellOfCard = (card: NodeView, events: ChatServices["events"]): void => {
  // Taken from the card that the repository returned, not from the turn, whose copy is older than
  // the storing.
  const { id: nodeId, canvasId, parentId, assistantMessage, reasoningMessage, usage, sources } = card;
  events.emit("nodeDone", { nodeId, canvasId, parentId, assistantMessage, reasoningMessage, usage, sources });
};
