import type { RemoteCommand } from "../../commands/envelope.ts";

/**
 * What the user asked for. The same input again, before anybody has learnt what came of the first, is no second wish but
 * a retry: it finds the command that it began.
 */
export interface CommandInput {
  readonly owner: string;
  /** What it is about: of each key, one input at a time is under way. */
  readonly key: string;
  readonly signature: string;
}

/** A command that may run, or have run, without the user knowing. */
export interface PendingCommand extends CommandInput {
  readonly command: RemoteCommand;
  readonly begunAt: number;
}

interface Entry {
  readonly pending: PendingCommand;
  /** How many follow it at this moment. */
  followers: number;
  /** It has done its work, and the user was told of a failure. It stands in nobody's way, but must not be done again. */
  hasRun: boolean;
}

const mostKept = 100;

/** The commands whose end nobody has seen yet, by command id. */
export class PendingCommands {
  readonly #entries = new Map<string, Entry>();

  find({ owner, key, signature }: CommandInput): PendingCommand | undefined {
    return this.#all(owner, key).find((entry) => entry.pending.signature === signature)?.pending;
  }

  /** Others of the same key that may still run. */
  rivals({ owner, key, signature }: CommandInput): readonly PendingCommand[] {
    const others = this.#all(owner, key).filter(({ pending, hasRun }) => !hasRun && pending.signature !== signature);
    return others.map(({ pending }) => pending);
  }

  isFollowed({ command }: PendingCommand): boolean {
    return (this.#entries.get(command.id)?.followers ?? 0) > 0;
  }

  has({ command }: PendingCommand): boolean {
    return this.#entries.has(command.id);
  }

  add(pending: PendingCommand): PendingCommand {
    if (this.#entries.size >= mostKept) this.#dropOldest();
    this.#entries.set(pending.command.id, { pending, followers: 0, hasRun: false });
    return pending;
  }

  /** Runs the work while the command counts as followed. */
  async follow<Result>({ command }: PendingCommand, work: () => Promise<Result>): Promise<Result> {
    const entry = this.#entries.get(command.id);
    if (entry) entry.followers += 1;
    try {
      return await work();
    } finally {
      if (entry) entry.followers -= 1;
    }
  }

  markRun({ command }: PendingCommand): void {
    const entry = this.#entries.get(command.id);
    if (entry) entry.hasRun = true;
  }

  drop({ command }: PendingCommand): void {
    this.#entries.delete(command.id);
  }

  /** The answer to a question whose end nobody has seen. */
  answered(owner: string, questionId: string): RemoteCommand | undefined {
    const entries = [...this.#entries.values()];
    return entries.find(({ pending }) => pending.owner === owner && pending.command.questionId === questionId)?.pending
      .command;
  }

  hasSideChat(sideChatId: string): boolean {
    return this.#ofSideChat(sideChatId).length > 0;
  }

  dropSideChat(sideChatId: string): void {
    for (const { pending } of this.#ofSideChat(sideChatId)) this.drop(pending);
  }

  clear(): void {
    this.#entries.clear();
  }

  #ofSideChat(sideChatId: string): readonly Entry[] {
    return [...this.#entries.values()].filter(({ pending }) => pending.command.sideChat?.id === sideChatId);
  }

  #all(owner: string, key: string): readonly Entry[] {
    return [...this.#entries.values()].filter(({ pending }) => pending.owner === owner && pending.key === key);
  }

  #dropOldest(): void {
    for (const [id, { followers }] of this.#entries) {
      if (followers === 0) {
        this.#entries.delete(id);
        return;
      }
    }
  }
}
