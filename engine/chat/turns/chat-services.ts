import type { AttachmentStore } from "#engine/context/attachments/attachment-store.ts";
import type { ModelTool } from "#engine/context/codebase/model-tool.ts";
import type { ProviderConfig, ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import type { Platform } from "#engine/platform/platform.ts";
import type { EventHub } from "#engine/shared/event-hub.ts";
import type { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import type { ModelClient } from "../client/model-turn.ts";
import type { ChatTurnTrace } from "./trace/chat-trace.ts";

/** What turns with models need of one account's workspace. */
export interface ChatServices {
  readonly repo: WorkspaceRepository;
  readonly attachments: Pick<AttachmentStore, "storePicked" | "load" | "remove">;
  readonly codebases: TurnCodebases | null;
  readonly memory: TurnMemory;
  readonly events: EventHub;
  readonly resolveProvider: (provider: ProviderConfig, trace: ChatTurnTrace) => Promise<ResolvedProviderConfig>;
  readonly models: Pick<ModelClient, "prepare" | "streamModelTurn" | "generateModelTurn" | "generatePromptText">;
  readonly platform: Pick<Platform, "http" | "chatBackground" | "writeDiagnostic">;
}

/** Code that was imported for canvases. */
export interface TurnCodebases {
  /** Fails for an id that cannot be used. */
  validateWorkspaceIds(ids: readonly string[]): Promise<void>;
  /** Returns the ids that the canvas did not know before. */
  attachToCanvas(canvasId: string, ids: readonly string[]): Promise<readonly string[]>;
  rollbackCanvasAttach(canvasId: string, ids: readonly string[]): Promise<void>;
  /** What a model is told of the canvas's code; empty without any. */
  systemContextForCanvas(canvasId: string): Promise<string>;
  toolsForCanvas(canvasId: string): Promise<readonly ModelTool[]>;
}

export interface TurnMemory {
  /** What is worth remembering for the message, as a part of the instructions. Fails only when the signal aborts. */
  selectForInjection(
    canvasId: string,
    userText: string,
    provider: ProviderConfig,
    modelId: string,
    signal: AbortSignal,
  ): Promise<string | null>;
  /** Takes its time in the background. */
  extractFromTurn(turn: {
    readonly nodeId: string;
    readonly userMessage: string;
    readonly assistantMessage: string;
  }): void;
  abortForNodes(nodeIds: readonly string[]): void;
  stageNodeDelete(stageId: string, nodeIds: readonly string[]): void;
  cancelStagedNodeDelete(stageId: string, restore: boolean): void;
}
