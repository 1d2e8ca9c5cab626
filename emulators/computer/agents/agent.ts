import type { AgentActivity } from "#engine/remote/devices/device-records.ts";
import { wait } from "#engine/shared/async.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { HomeFolder } from "../home/home-folder.ts";
import type { Turn } from "./turn.ts";

/** How fast agents are. */
export interface AgentPace {
  /** Until the first sign of a turn. */
  readonly firstMs: number;
  /** For each thing that they do. */
  readonly activityMs: number;
  readonly charactersPerSecond: number;
}

export interface AgentPlace {
  readonly home: HomeFolder;
  readonly directory: string;
  readonly pace: AgentPace;
  /** Called whenever the turn has something new to tell. */
  changed(): void;
}

const writeEveryMs = 100;

/** What a script can do as an agent. All of it shows on the card, and ends with a stop. */
export class Agent {
  readonly turn: Turn;
  readonly place: AgentPlace;

  constructor(turn: Turn, place: AgentPlace) {
    this.turn = turn;
    this.place = place;
  }

  think(text: string): Promise<void> {
    return this.#write("reasoningMessage", text);
  }

  /** Paragraphs stand apart. */
  say(text: string, pace?: Pick<AgentPace, "charactersPerSecond">): Promise<void> {
    return this.#write("assistantMessage", this.turn.assistantMessage ? `\n\n${text}` : text, pace);
  }

  /** Does something for real, and shows it as an activity that ends as the work does. */
  async act(
    kind: AgentActivity["kind"],
    title: string,
    work: () => Promise<string | undefined> = async () => undefined,
  ): Promise<string> {
    const { activities } = this.turn;
    const index = activities.length;
    const activity = { id: newId(), kind, title };
    activities.push({ ...activity, status: "running" });
    try {
      await this.pause(this.place.pace.activityMs);
      const detail = await work();
      activities[index] = { ...activity, status: "completed", ...(detail && { detail }) };
      return detail ?? "";
    } catch (error) {
      activities[index] = { ...activity, status: "failed", detail: String(error) };
      throw error;
    } finally {
      this.place.changed();
    }
  }

  async pause(milliseconds: number): Promise<void> {
    this.place.changed();
    await wait(milliseconds, this.turn.stop.signal);
  }

  async #write(
    field: "assistantMessage" | "reasoningMessage",
    text: string,
    { charactersPerSecond }: Pick<AgentPace, "charactersPerSecond"> = this.place.pace,
  ): Promise<void> {
    const characters = [...text];
    const atOnce = Math.max(1, Math.round((charactersPerSecond * writeEveryMs) / 1_000));
    for (let start = 0; start < characters.length; start += atOnce) {
      this.turn[field] += characters.slice(start, start + atOnce).join("");
      await this.pause(writeEveryMs);
    }
  }
}
