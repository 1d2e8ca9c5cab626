import { languageOf } from "#emulators/models/answers/message.ts";
import { textOf } from "#emulators/models/read-json.ts";
import { pickLanguage } from "#engine/language/language-store.ts";
import type { AgentActivity } from "#engine/remote/devices/device-records.ts";
import type { RemoteQuestion } from "#engine/remote/devices/question-sets.ts";
import { wait } from "#engine/shared/async.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { ComputerFaults } from "../computer-faults.ts";
import type { HomeFolder } from "../home/home-folder.ts";
import type { AskOptions, Questions } from "./questions.ts";
import type { Turn, WaitingMessage } from "./turn.ts";

/** How fast agents are. */
export interface AgentPace {
  /** Until the first sign of a turn. */
  readonly firstMs: number;
  /** For each thing that they do. */
  readonly activityMs: number;
  readonly charactersPerSecond: number;
}

/** What agents find on their computer. */
export interface Workplace {
  readonly home: HomeFolder;
  readonly pace: AgentPace;
  readonly questions: Questions;
  /** Called whenever there is something new to tell. */
  changed(): void;
  isOffline(): boolean;
  misbehave(faults: Partial<ComputerFaults>, seconds: number): void;
  restart(): void;
  /** Starts a further computer of the same account. */
  openAnother(name: string): void;
}

const writeEveryMs = 100;

/** What a script can do as an agent. All of it shows on the card, and ends with a stop. */
export class Agent {
  readonly turn: Turn;
  readonly directory: string;
  readonly workplace: Workplace;
  /** Begins another turn on the canvas, as someone at the computer would. Returns its card. */
  readonly begin: (parentId: string | null, text: string) => Promise<string>;

  constructor({ turn, directory, workplace, begin }: Pick<Agent, "turn" | "directory" | "workplace" | "begin">) {
    this.turn = turn;
    this.directory = directory;
    this.workplace = workplace;
    this.begin = begin;
  }

  /** What the user has said to the running turn and is not answered yet. */
  get additions(): readonly WaitingMessage[] {
    return this.turn.waiting.filter(({ mode }) => mode === "steer");
  }

  /** The text in the language of the user's message. */
  pick(chinese: string, english: string): string {
    return pickLanguage(languageOf(this.turn.message.text), chinese, english);
  }

  async think(text: string): Promise<void> {
    await this.#write("reasoningMessage", text, this.workplace.pace.charactersPerSecond);
  }

  /** Writes a paragraph, or several. What the user has added meanwhile comes first. */
  async say(text: string, charactersPerSecond = this.workplace.pace.charactersPerSecond): Promise<void> {
    const { turn } = this;
    const added = this.additions.map((message) => message.text.replace(/^/gm, "> "));
    turn.waiting = turn.waiting.filter(({ mode }) => mode === "queue");
    const gap = turn.assistantMessage ? "\n\n" : "";
    await this.#write("assistantMessage", gap + [...added, text].join("\n\n"), charactersPerSecond);
  }

  /** Shows the work as an activity that ends as the work does. A text that it returns becomes the detail. */
  async act(kind: AgentActivity["kind"], title: string, work?: () => Promise<unknown>): Promise<string> {
    const { activities } = this.turn;
    const activity = { id: newId(), kind, title };
    const index = activities.push({ ...activity, status: "running" }) - 1;
    try {
      await this.pause(this.workplace.pace.activityMs);
      const detail = textOf(await work?.());
      activities[index] = { ...activity, status: "completed", ...(detail && { detail }) };
      return detail;
    } catch (error) {
      activities[index] = { ...activity, status: "failed", detail: messageOf(error) };
      throw error;
    }
  }

  async ask(questions: readonly RemoteQuestion[], options?: AskOptions): Promise<string | null> {
    return await this.workplace.questions.ask(this.turn, questions, options);
  }

  /** Lasts on while the computer is offline: its agents cannot work then. */
  async pause(milliseconds: number): Promise<void> {
    this.workplace.changed();
    await wait(milliseconds, this.turn.stop.signal);
    while (this.workplace.isOffline()) await wait(writeEveryMs, this.turn.stop.signal);
  }

  async #write(field: "assistantMessage" | "reasoningMessage", text: string, speed: number): Promise<void> {
    const characters = [...text];
    const atOnce = Math.max(1, Math.round((speed * writeEveryMs) / 1_000));
    for (let start = 0; start < characters.length; start += atOnce) {
      this.turn[field] += characters.slice(start, start + atOnce).join("");
      await this.pause(writeEveryMs);
    }
  }
}
