import { workspaceFailures } from "#engine/language/failures/workspace-failures.ts";
import { clipUnits } from "#engine/shared/clip-text.ts";
import type { AttachmentIssue, SourceLink, TokenUsage } from "#engine/shared/event-hub.ts";
import { createError } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { type CardAttachment, parseAttachmentList, parseAttachmentRecord } from "../records/attachment-record.ts";
import { type Change, enqueueOutbox } from "../records/mutation-log.ts";
import { addUsage, encodeNodeUsage, liveTurnMarks, parseNodeUsage } from "../records/node-usage.ts";
import { type NodeView, toNodeView } from "../records/record-views.ts";
import { mergeResponseMediaIntoSources, type ResponseMediaItem } from "../records/response-media.ts";
import { storableText, withStorableTexts } from "../records/storable-text.ts";
import type { Node, NodeStatus, Position, Size, WorkspaceState } from "../records/workspace-state.ts";
import { requireCanvas, touchCanvas } from "./canvas-operations.ts";
import { findCard, withCard, withNewCard } from "./card-positions.ts";

export interface NewCard {
  readonly canvasId: string;
  /** Null for a card that begins a conversation. */
  readonly parentId: string | null;
  readonly userMessage: string;
  readonly model: string;
  readonly providerId: string;
  readonly status?: NodeStatus;
  readonly thinkingEnabled?: boolean;
  readonly attachments?: readonly CardAttachment[];
}

export const createNode = (state: WorkspaceState, at: number, input: NewCard): Change<NodeView> => {
  requireCanvas(state, input.canvasId);
  const parentId = input.parentId || null;
  if (parentId && findNode(state, parentId)?.canvasId !== input.canvasId) {
    throw createError(workspaceFailures.parentMissing);
  }
  const { canvasId, userMessage, model, providerId, status = "streaming", thinkingEnabled = false } = input;
  const node = withStorableTexts<Node>({
    id: newId(),
    canvasId,
    parentId,
    userMessage,
    assistantMessage: "",
    model,
    providerId,
    status,
    error: null,
    usage: encodeNodeUsage(null, { thinkingEnabled, reasoningMessage: "" }, liveTurnMarks),
    position: null,
    size: null,
    attachments: parseAttachmentList(input.attachments),
    sources: [],
    createdAt: at,
    updatedAt: at,
  });
  const added = enqueueOutbox({ ...state, nodes: withNewCard(state.nodes, node) }, "nodes", [node.id], at);
  return { state: touchCanvas(added, at, canvasId), result: toNodeView(node) };
};

/** Only a card written by hand, without model and provider, may change its text. */
export const updateManualNodeContent = (
  state: WorkspaceState,
  at: number,
  nodeId: string,
  userMessage: string,
): Change<NodeView> => {
  const node = requireNode(state, nodeId);
  if (node.model || node.providerId) throw createError(workspaceFailures.notWrittenByHand);
  const changed = changeNode(state, at, node, { userMessage });
  return { ...changed, state: touchCanvas(changed.state, at, node.canvasId) };
};

/** The text of an answer, whole or as far as it has come. */
export interface AnswerText {
  readonly assistantMessage: string;
  readonly reasoningMessage?: string;
  readonly thinkingEnabled?: boolean;
}

/** Saves a partial answer. It is not queued for upload: the card travels when its turn ends. */
export const updateAssistant = (
  state: WorkspaceState,
  at: number,
  nodeId: string,
  answer: AnswerText,
): Change<boolean> => {
  const node = findNode(state, nodeId);
  if (!node) return { state, result: false };
  const changed = withStorableTexts({ ...node, ...answerFields(node, answer), updatedAt: at });
  return { state: replaceNode(state, changed), result: true };
};

export interface FinishedAnswer extends AnswerText {
  readonly usage?: TokenUsage | null;
  readonly sources?: readonly SourceLink[];
}

/** Ends a turn well. False for a card that was deleted meanwhile. */
export const finishNode = (
  state: WorkspaceState,
  at: number,
  nodeId: string,
  { usage = null, sources = [], ...answer }: FinishedAnswer,
): Change<boolean> =>
  endTurn(state, at, nodeId, (node) => ({
    ...answerFields(node, answer, usage),
    status: "done",
    error: null,
    sources: [...sources],
  }));

/** Ends a turn that failed, or that the user stopped (`error` null), and keeps what came of the answer. */
export const failNode = (
  state: WorkspaceState,
  at: number,
  nodeId: string,
  answer: AnswerText,
  error: string | null,
): Change<boolean> =>
  endTurn(state, at, nodeId, (node) => ({
    ...answerFields(node, answer),
    status: error === null ? "cancelled" : "error",
    error,
  }));

export interface FoundMedia {
  /** The answer that they were looked for. */
  readonly expectedAnswer: string;
  readonly media: readonly ResponseMediaItem[];
  readonly usage: TokenUsage | null;
  readonly signal?: AbortSignal;
}

/** Adds pictures to a finished answer, and the tokens that finding them took. Null when the answer is another by now. */
export const enrichNodeResponseMedia = (
  state: WorkspaceState,
  at: number,
  nodeId: string,
  { expectedAnswer, media, usage, signal }: FoundMedia,
): Change<NodeView | null> => {
  const node = findNode(state, nodeId);
  const isExpected = node?.status === "done" && node.assistantMessage === storableText(expectedAnswer);
  if (signal?.aborted || !isExpected) return { state, result: null };
  const stored = parseNodeUsage(node.usage);
  return changeNode(state, at, node, {
    sources: mergeResponseMediaIntoSources(node.sources, media),
    usage: encodeNodeUsage(addUsage(stored.usage, usage), stored.metadata, node.usage),
  });
};

export interface CardPlacement {
  readonly id: string;
  readonly position: Position | null;
  /** Absent to leave the size as it is. */
  readonly size?: Size | null;
}

/** Places many cards of one canvas at once; cards of other canvases are skipped. */
export const setPositions = (
  state: WorkspaceState,
  at: number,
  canvasId: string,
  placements: readonly CardPlacement[],
): Change<void> => {
  const byId = new Map(placements.map((placement) => [placement.id, placement]));
  const placed: string[] = [];
  const nodes = state.nodes.map((node) => {
    const placement = node.canvasId === canvasId ? byId.get(node.id) : undefined;
    if (!placement) return node;
    placed.push(node.id);
    const size = placement.size === undefined ? node.size : placement.size;
    return { ...node, position: placement.position, size, updatedAt: at };
  });
  return { state: enqueueOutbox({ ...state, nodes }, "nodes", placed, at), result: undefined };
};

export const placeNode = (
  state: WorkspaceState,
  at: number,
  nodeId: string,
  place: Partial<Pick<Node, "position" | "size">>,
): Change<NodeView> => changeNode(state, at, requireNode(state, nodeId), place);

export const getTree = (state: WorkspaceState, canvasId: string): readonly NodeView[] =>
  state.nodes
    .filter((node) => node.canvasId === canvasId)
    .sort((one, other) => one.createdAt - other.createdAt)
    .map(toNodeView);

export const getNode = (state: WorkspaceState, nodeId: string): NodeView | undefined => {
  const node = findNode(state, nodeId);
  return node && toNodeView(node);
};

export interface CompletionSummaryItem
  extends Pick<NodeView, "id" | "canvasId" | "parentId" | "status" | "historyImported" | "createdAt"> {
  readonly assistantMessage: string;
  readonly userMessage: string;
}

/** Every card in short, for lists over all canvases. */
export const getCompletionSummary = (state: WorkspaceState): readonly CompletionSummaryItem[] =>
  state.nodes.map((node) => ({
    id: node.id,
    canvasId: node.canvasId,
    parentId: node.parentId,
    status: node.status,
    historyImported: node.usage?._mos_history_import === true,
    assistantMessage: clipUnits(node.assistantMessage, excerptLength),
    userMessage: clipUnits(node.userMessage, excerptLength),
    createdAt: node.createdAt,
  }));

export type NodeVersions = ReadonlyMap<string, Pick<Node, "updatedAt" | "status">>;

export const getNodeVersions = (state: WorkspaceState): NodeVersions =>
  new Map(state.nodes.map(({ id, updatedAt, status }) => [id, { updatedAt, status }]));

/** Cards deleted here or elsewhere. */
export const getDeletedNodeIds = (state: WorkspaceState): readonly string[] =>
  state.tombstones.filter((tombstone) => tombstone.entity === "nodes").map((tombstone) => tombstone.id);

export const allAttachmentRefs = (state: WorkspaceState): readonly CardAttachment[] =>
  state.nodes.flatMap((node) => node.attachments);

export const attachmentRefsForNodes = (
  state: WorkspaceState,
  nodeIds: ReadonlySet<string>,
): readonly CardAttachment[] => state.nodes.filter((node) => nodeIds.has(node.id)).flatMap((node) => node.attachments);

/** Every card that lists one of the files, so that a person can find it. */
export const attachmentLocations = (state: WorkspaceState, files: ReadonlySet<string>): readonly AttachmentIssue[] => {
  const titles = new Map(state.canvases.map((canvas) => [canvas.id, canvas.title]));
  return state.nodes.flatMap((node) =>
    node.attachments.flatMap((entry) => {
      const attachment = parseAttachmentRecord(entry);
      if (!attachment || !files.has(attachment.file)) return [];
      const { file, name } = attachment;
      const { id: nodeId, canvasId, userMessage } = node;
      const canvasTitle = titles.get(canvasId) ?? "";
      return [{ file, name, canvasId, canvasTitle, nodeId, message: clipUnits(userMessage, excerptLength) }];
    }),
  );
};

const excerptLength = 180;

const findNode = ({ nodes }: WorkspaceState, nodeId: string): Node | undefined => findCard(nodes, nodeId);

const requireNode = (state: WorkspaceState, nodeId: string): Node => {
  const node = findNode(state, nodeId);
  if (!node) throw createError(workspaceFailures.cardMissing);
  return node;
};

const replaceNode = (state: WorkspaceState, changed: Node): WorkspaceState => ({
  ...state,
  nodes: withCard(state.nodes, changed),
});

const changeNode = (state: WorkspaceState, at: number, node: Node, fields: Partial<Node>): Change<NodeView> => {
  const changed = withStorableTexts({ ...node, ...fields, updatedAt: at });
  return {
    state: enqueueOutbox(replaceNode(state, changed), "nodes", [node.id], at),
    result: toNodeView(changed),
  };
};

const endTurn = (
  state: WorkspaceState,
  at: number,
  nodeId: string,
  fields: (node: Node) => Partial<Node>,
): Change<boolean> => {
  const node = findNode(state, nodeId);
  return node ? { ...changeNode(state, at, node, fields(node)), result: true } : { state, result: false };
};

const answerFields = (
  node: Node,
  { assistantMessage, reasoningMessage = "", thinkingEnabled = false }: AnswerText,
  usage?: TokenUsage | null,
): Pick<Node, "assistantMessage" | "usage"> => ({
  assistantMessage,
  usage: encodeNodeUsage(usage, { thinkingEnabled, reasoningMessage }, node.usage),
});
