import type { AgentEngine, RemoteCommand, RemoteSettings } from "#engine/remote/commands/envelope.ts";
import type { RemoteCanvas } from "#engine/remote/devices/device-records.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { claudeCodeProviderId, codexAgentProviderId, newId } from "#engine/shared/identifiers.ts";
import { type HomeFolder, homePath } from "../home/home-folder.ts";
import { Agent, type AgentPace } from "./agent.ts";
import type { CloudCards } from "./cloud-cards.ts";
import { answerMessage } from "./scripts.ts";
import { reportTurn, type Turn } from "./turn.ts";

/** A canvas that agents of this computer work on. */
export interface AgentCanvas {
  readonly id: string;
  readonly engine: AgentEngine;
  readonly directory: string;
  readonly settings: RemoteSettings;
}

export interface AgentsOptions {
  readonly cards: CloudCards;
  readonly home: HomeFolder;
  readonly pace: AgentPace;
  readonly changed: () => void;
}

const finishedTurnMs = 60_000;

/** The agents of one computer, and all that they have to do. */
export class Agents {
  /** Kept for good: a canvas that no computer lists is taken for one whose computer is offline. */
  readonly canvases = new Map<string, AgentCanvas>();
  readonly #turns = new Map<string, Turn>();
  readonly #options: AgentsOptions;

  constructor(options: AgentsOptions) {
    this.#options = options;
  }

  /** Resolves with the new card as soon as it exists. */
  async begin(command: Pick<RemoteCommand, "canvasId" | "nodeId" | "text" | "engine" | "directory" | "settings">) {
    const { canvasId, nodeId, text = "", engine = "codex", directory = homePath, settings = {} } = command;
    const known = this.canvases.get(canvasId);
    const canvas = { id: canvasId, engine, directory, ...known, settings: { ...known?.settings, ...settings } };
    const turn: Turn = {
      ...{ id: newId(), canvasId, parentId: nodeId, createdAt: Date.now(), stop: new AbortController() },
      model: canvas.settings.model ?? "",
      providerId: canvas.engine === "codex" ? codexAgentProviderId : claudeCodeProviderId,
      ...{ status: "streaming", error: null, storedAt: null },
      ...{ userMessage: text, assistantMessage: "", reasoningMessage: "" },
      ...{ attachments: [], activities: [], pendingInputs: [] },
    };
    await this.#options.cards.add(turn);
    this.canvases.set(canvasId, canvas);
    this.#turns.set(turn.id, turn);
    void this.#run(turn, canvas);
    return turn;
  }

  /** How the turn has ended. */
  stop(nodeId: string): Turn["status"] | undefined {
    const turn = this.#turns.get(nodeId);
    if (turn?.status === "streaming") {
      turn.stop.abort();
      turn.status = "cancelled";
      this.#options.changed();
    }
    return turn?.status;
  }

  get isWorking(): boolean {
    return this.#turns.values().some(({ status }) => status === "streaming");
  }

  report(): readonly RemoteCanvas[] {
    for (const { id, storedAt } of this.#turns.values()) {
      if (storedAt !== null && storedAt < Date.now() - finishedTurnMs) this.#turns.delete(id);
    }
    return [...this.canvases.values()].map((canvas) => {
      const turns = [...this.#turns.values()].filter(({ canvasId }) => canvasId === canvas.id);
      return {
        ...canvas,
        activeNodeIds: turns.filter(({ status }) => status === "streaming").map(({ id }) => id),
        turns: turns.map(reportTurn),
      };
    });
  }

  /** The computer's app ends, and all its turns with it. */
  async endAll(): Promise<void> {
    for (const turn of this.#turns.values()) this.stop(turn.id);
  }

  async #run(turn: Turn, { directory }: AgentCanvas): Promise<void> {
    const { home, pace, changed, cards } = this.#options;
    try {
      await answerMessage(new Agent(turn, { home, directory, pace, changed }));
      turn.status = "done";
    } catch (error) {
      if (!turn.stop.signal.aborted) Object.assign(turn, { status: "error", error: messageOf(error) });
    }
    changed();
    await cards.update(turn);
    turn.storedAt = Date.now();
  }
}
