import type { CodebaseImportPhase, CodebaseWorkspaceView } from "#engine/context/codebase/codebase-records.ts";
import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import type { ListedProvider } from "#engine/host/api/data/provider-api.ts";
import type { UnreadCards } from "#engine/notices/unread-cards.ts";
import type { RemoteTarget } from "#engine/remote/controller/agent-execution.ts";
import type { NodeAgent } from "#engine/remote/devices/device-records.ts";
import type { RemoteQuestionSet } from "#engine/remote/devices/question-sets.ts";
import type { RemoteTurnSummary } from "#engine/remote/devices/remote-turns.ts";
import type { CanvasView, DeliveryProgress, NodeMediaStatusEvent } from "#engine/shared/event-hub.ts";
import type { NodeView } from "#engine/store/records/record-views.ts";
import type { Settings } from "#engine/store/records/settings.ts";
import type { CompletionSummaryItem } from "#engine/store/repository/card-operations.ts";

export type Canvas = CanvasView;
export type Provider = ListedProvider;
export type UserInputRequest = RemoteQuestionSet;

export interface Card extends NodeView {
  /** Where the card stands for a message to a computer: how that gets there. The engine's records have nothing of it. */
  readonly delivery?: CardDelivery | undefined;
  readonly agent?: NodeAgent | undefined;
}

export interface CardDelivery {
  /** The id that the card had until the computer confirmed it. */
  readonly clientId?: string | undefined;
  readonly state: "sending" | "sent" | "failed" | "cancelled";
  readonly startedAt: number;
  readonly finishedAt?: number | undefined;
  /** The computer on which the message begins a session. */
  readonly remoteTarget?: RemoteTarget | undefined;
  readonly progress?: DeliveryProgress | undefined;
  /** It has failed, and nobody can tell whether its computer had begun with it. */
  readonly mayHaveRun?: boolean;
}

/** What the interface knows of the account on screen. Parts that did not change keep their identity. */
export interface AppState {
  /** Newest change first. */
  readonly canvases: readonly Canvas[];
  /** The account had no canvas at the start, so the first that a sync brings is opened. */
  readonly restoreCanvasWhenAvailable: boolean;
  readonly currentCanvasId: string | null;
  /**
   * The cards of the open canvas, oldest first. Whoever reads them gets their newest texts.
   *
   * **A growing text is no change of state.** Its card gets a new record inside the same map, and only `useCard` of that
   * card hears of it: no selector runs and no subscriber is called, however many cards there are. So a view that shows
   * a text as it grows takes its card from `useCard`, and all others may select `nodes` and remember by its identity.
   * Every other change brings a new map, and so do the pieces of an answer or a reasoning up to its first word.
   */
  readonly nodes: ReadonlyMap<string, Card>;
  readonly selectedNodeId: string | null;
  /** A completion makes a card unread once at most. */
  readonly completionSeenNodeIds: ReadonlySet<string>;
  readonly unreadNodeCanvasIds: UnreadCards;
  /** Every card of every canvas, in short. */
  readonly completionSummaries: ReadonlyMap<string, CompletionSummaryItem>;
  /** Turns of all canvases that computers report and sync has not brought yet. */
  readonly remoteActivitySummaries: ReadonlyMap<string, RemoteTurnSummary>;
  readonly mediaSearchStatusByNodeId: ReadonlyMap<string, MediaSearchStatus>;
  /** Cards whose stop was asked for and not yet answered. */
  readonly stoppingNodeIds: ReadonlySet<string>;
  /** Counts up when the composer starts over, so that what began before can tell, also where no canvas is open. */
  readonly composerResetTick: number;
  readonly detailTopRequest: DetailTopRequest | null;
  /** The board clears it once the card is in view. */
  readonly canvasFocusRequest: CanvasFocusRequest | null;
  /** The built-in ones first. */
  readonly providers: readonly Provider[];
  /** Null until loaded. */
  readonly settings: Settings | null;
  readonly settingsOpen: boolean;
  /** The one-line message at the top; the newest replaces the last. */
  readonly banner: string | null;
  readonly claudeComputer: ComputerChoice;
  readonly codexComputer: ComputerChoice;
  /** Where new sessions are to begin, by agent and computer: "codex/" and the computer's id. */
  readonly chosenDirectories: ReadonlyMap<string, string>;
  /** By `draftKey`: the key under which the draft of that place is found since the view has gone on from there, or to there. */
  readonly draftKeys: ReadonlyMap<string, string>;
  /** What waits in the composer for the next message, by `draftKey`. */
  readonly pendingAttachmentDrafts: ReadonlyMap<string, readonly PendingAttachment[]>;
  /** Repositories that go with the next message to a model. From then on the canvas uses them. */
  readonly pendingCodebases: readonly CodebaseWorkspaceView[];
  /** Those that the open canvas uses. */
  readonly activeCodebases: readonly CodebaseWorkspaceView[];
  /** The latest import, while it runs. */
  readonly onlineCodebaseImport: OnlineCodebaseImport | null;
  readonly pendingNodeDeletes: readonly PendingNodeDelete[];
  /** What agents ask, on all canvases. */
  readonly userInputRequests: readonly UserInputRequest[];
  /** The questions that the user has turned to. */
  readonly userInputFocusId: string | null;
  readonly dialog: AppDialogRequest | null;
}

/** Where an agent is to work: "local" for this device, "remote" for a computer yet to be chosen, or the id of one. */
export type ComputerChoice = string;

export type MediaSearchStatus = Omit<NodeMediaStatusEvent, "nodeId">;

/** Asks the detail panel to show a card from its top. */
export interface DetailTopRequest {
  readonly nodeId: string;
  /** Counts up, so that asking twice for one card is two requests. */
  readonly requestId: number;
}

export interface CanvasFocusRequest {
  readonly canvasId: string;
  readonly nodeId: string;
  /** The view keeps its zoom and moves no further than it must. Otherwise the card is put in the middle, life-size. */
  readonly gently?: boolean;
}

export interface OnlineCodebaseImport {
  readonly requestId: string;
  /** The repository's address, as it was typed. */
  readonly source: string;
  readonly progress: CodebaseImportPhase;
}

/** A card with its branches, hidden already, whose deletion can still be called off. */
export interface PendingNodeDelete {
  /** Names the deletion towards the engine. */
  readonly token: string;
  readonly canvasId: string;
  readonly rootNodeId: string;
  readonly deletedCount: number;
  readonly selectedBefore: string | null;
  readonly selectedAfterDelete: string | null;
  /** In the page's own time (`performance.now`): the phone's clock may be set anew meanwhile. */
  readonly expiresAt: number;
  readonly busy: "undoing" | "finalizing" | null;
  /** No card would be left, and so the canvas goes too. */
  readonly removesCanvas: boolean;
}

export type AppDialogAnswer = boolean | string | null;

export type AppDialogRequest = {
  readonly title: string;
  readonly resolve: (answer: AppDialogAnswer) => void;
} & (
  | { readonly kind: "confirm"; readonly confirmLabel: string }
  | { readonly kind: "prompt"; readonly defaultValue: string }
);

export const initialAppState: AppState = {
  canvases: [],
  restoreCanvasWhenAvailable: false,
  currentCanvasId: null,
  nodes: new Map(),
  selectedNodeId: null,
  completionSeenNodeIds: new Set(),
  unreadNodeCanvasIds: new Map(),
  completionSummaries: new Map(),
  remoteActivitySummaries: new Map(),
  mediaSearchStatusByNodeId: new Map(),
  stoppingNodeIds: new Set(),
  composerResetTick: 0,
  detailTopRequest: null,
  canvasFocusRequest: null,
  providers: [],
  settings: null,
  settingsOpen: false,
  banner: null,
  claudeComputer: "local",
  codexComputer: "local",
  chosenDirectories: new Map(),
  draftKeys: new Map(),
  pendingAttachmentDrafts: new Map(),
  pendingCodebases: [],
  activeCodebases: [],
  onlineCodebaseImport: null,
  pendingNodeDeletes: [],
  userInputRequests: [],
  userInputFocusId: null,
  dialog: null,
};
