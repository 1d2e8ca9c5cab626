import type { RemoteSettings } from "#engine/remote/commands/envelope.ts";
import type { ClaudeSettings, RemoteCanvas } from "#engine/remote/devices/device-records.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { claudeCodeProviderId, codexAgentProviderId, newId } from "#engine/shared/identifiers.ts";
import type { MessageFiles } from "../home/message-files.ts";
import { Agent, type Workplace } from "./agent.ts";
import type { CloudCards } from "./cloud-cards.ts";
import { answerMessage } from "./scripts/answer-message.ts";
import { type Message, reportTurn, type Turn, type WaitingMessage } from "./turn.ts";

/** A canvas that agents of this computer work on. */
export interface AgentCanvas {
  readonly id: string;
  readonly engine: NonNullable<RemoteCanvas["engine"]>;
  readonly directory: string;
  readonly settings?: RemoteSettings | undefined;
  readonly claudeSettings?: ClaudeSettings | undefined;
}

export interface AgentsOptions {
  /** Kept for good: a canvas that no computer lists is taken for one whose computer is offline. */
  readonly canvases: Map<string, AgentCanvas>;
  readonly workplace: Workplace;
  readonly cards: CloudCards;
  readonly files: MessageFiles;
}

const finishedTurnMs = 60_000;

/** The agents of one computer: the canvases they work on, and their turns. */
export class Agents {
  readonly canvases: Map<string, AgentCanvas>;
  readonly #turns = new Map<string, Turn>();
  readonly #work = new Set<Promise<void>>();
  readonly #options: AgentsOptions;

  constructor(options: AgentsOptions) {
    this.canvases = options.canvases;
    this.#options = options;
  }

  /** Resolves with the new card as soon as it exists. */
  async begin(canvas: AgentCanvas, parentId: string | null, message: Message): Promise<Turn> {
    const { cards, files } = this.#options;
    const { images, note } = await files.receive(message.attachments ?? [], canvas.directory);
    const isClaude = canvas.engine === "claude-code";
    const turn: Turn = {
      id: newId(),
      canvasId: canvas.id,
      parentId,
      createdAt: Date.now(),
      stop: new AbortController(),
      model: (isClaude ? canvas.claudeSettings?.model : canvas.settings?.model) ?? "",
      providerId: isClaude ? claudeCodeProviderId : codexAgentProviderId,
      message,
      userMessage: [message.text, ...note].join("\n"),
      attachments: images,
      status: "streaming",
      error: null,
      storedAt: null,
      assistantMessage: "",
      reasoningMessage: "",
      activities: [],
      waiting: [],
    };
    await cards.add(turn);
    this.canvases.set(canvas.id, canvas);
    this.#turns.set(turn.id, turn);
    const work = this.#run(turn, canvas)
      .catch((error: unknown) => console.error("An emulated agent failed", error))
      .finally(() => this.#work.delete(work));
    this.#work.add(work);
    return turn;
  }

  /** Adds to a running turn, or lets the message wait for its end. A turn that has ended is followed at once. */
  async add(nodeId: string, message: WaitingMessage): Promise<string> {
    const turn = this.#turn(nodeId);
    if (turn.status !== "streaming") return (await this.begin(this.#canvasOf(turn), nodeId, message)).id;
    turn.waiting = [...turn.waiting, message];
    this.#options.workplace.changed();
    return nodeId;
  }

  /** Lets a queued message join the running turn. False while it must go on waiting. */
  join(inputId: string): boolean {
    const turn = this.#turnBefore(inputId);
    const canJoin = turn.status === "streaming" && turn.waiting.every(({ mode }) => mode === "queue");
    if (canJoin) turn.waiting = turn.waiting.map((one) => (one.id === inputId ? { ...one, mode: "steer" } : one));
    return canJoin;
  }

  remove(inputId: string): void {
    const turn = this.#turnBefore(inputId);
    turn.waiting = turn.waiting.filter(({ id }) => id !== inputId);
  }

  /** Begins the next turn with the first message that waits. One that was to join the ended turn comes before others. */
  async resume(nodeId: string): Promise<Turn> {
    const turn = this.#turn(nodeId);
    const { steer = [], queue = [] } = Object.groupBy(turn.waiting, ({ mode }) => mode);
    const [next, ...others] = [...steer, ...queue];
    if (!next) throw new Error("No message is waiting");
    // Until the card is there, they can still be called off.
    turn.waiting = others;
    const following = await this.begin(this.#canvasOf(turn), nodeId, next);
    following.waiting = [...turn.waiting, ...following.waiting];
    turn.waiting = [];
    return following;
  }

  /** Answers the status of the turn after that; undefined when it is not known here. */
  stop(nodeId: string): Turn["status"] | undefined {
    const turn = this.#turns.get(nodeId);
    if (turn) this.#end(turn, "cancelled", null);
    return turn?.status;
  }

  /** Ends all turns for a reason that the user is told. */
  async close(reason: string): Promise<void> {
    for (const turn of this.#turns.values()) {
      turn.waiting = [];
      this.#end(turn, "error", reason);
    }
    await Promise.all(this.#work);
  }

  report(): readonly RemoteCanvas[] {
    for (const { id, storedAt, waiting } of this.#turns.values()) {
      const isOver = storedAt !== null && storedAt < Date.now() - finishedTurnMs;
      if (isOver && waiting.length === 0) this.#turns.delete(id);
    }
    // The newest first: nobody may rely on parents to come before their children.
    const turns = [...this.#turns.values()].reverse();
    return [...this.canvases.values()].map((canvas) => {
      const own = turns.filter(({ canvasId }) => canvasId === canvas.id);
      const activeNodeIds = own.filter(({ status }) => status === "streaming").map(({ id }) => id);
      return { ...canvas, activeNodeIds, turns: own.map(reportTurn) };
    });
  }

  async #run(turn: Turn, canvas: AgentCanvas): Promise<void> {
    const { workplace, cards } = this.#options;
    const begin: Agent["begin"] = async (parentId, text) =>
      (await this.begin(canvas, parentId, { text, origin: "desktop" })).id;
    const agent = new Agent({ turn, directory: canvas.directory, workplace, begin });
    const afterwards = await answerMessage(agent).then(
      (last) => {
        this.#end(turn, "done", null);
        return last;
      },
      // Changes nothing for a turn that was stopped.
      (error: unknown) => this.#end(turn, "error", messageOf(error)),
    );
    await cards.update(turn);
    turn.storedAt = Date.now();
    afterwards?.();
    // After a stop, Claude Code forgets what was to join the turn, and keeps the rest until it is told to go on.
    const isPaused = canvas.engine === "claude-code" && turn.status === "cancelled";
    if (isPaused) turn.waiting = turn.waiting.filter(({ mode }) => mode === "queue");
    else if (turn.waiting.length > 0) await this.resume(turn.id);
  }

  #end(turn: Turn, status: Turn["status"], error: string | null): void {
    if (turn.status !== "streaming") return;
    Object.assign(turn, { status, error });
    turn.stop.abort();
    this.#options.workplace.changed();
  }

  #turn(nodeId: string): Turn {
    const turn = this.#turns.get(nodeId);
    if (!turn) throw new Error("This turn has ended long ago");
    return turn;
  }

  /** The turn for whose end the message waits. With each new card, that is another one. */
  #turnBefore(inputId: string): Turn {
    const turn = [...this.#turns.values()].find(({ waiting }) => waiting.some(({ id }) => id === inputId));
    if (!turn) throw new Error("这条消息已开始执行 / This message has already begun");
    return turn;
  }

  #canvasOf({ canvasId }: Turn): AgentCanvas {
    const canvas = this.canvases.get(canvasId);
    if (!canvas) throw new Error("This canvas is not on this computer");
    return canvas;
  }
}
