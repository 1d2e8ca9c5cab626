import { AccountChangedError } from "#engine/shared/errors.ts";

/** Who is signed in. It may be somebody else after every wait, and is therefore asked for again and again. */
export class AgentUser {
  readonly #read: () => Promise<string | null>;

  /** `read` answers null for nobody, and fails while that cannot be told. */
  constructor(read: () => Promise<string | null>) {
    this.#read = read;
  }

  /** Null also while nobody can tell. */
  id(): Promise<string | null> {
    return this.#read().catch(() => null);
  }

  async isSignedOut(): Promise<boolean> {
    try {
      return (await this.#read()) === null;
    } catch {
      return false;
    }
  }

  async require(message = "Sign in to Mossferry"): Promise<string> {
    const id = await this.id();
    if (id === null) throw new Error(message);
    return id;
  }

  async requireSame(id: string, message?: string): Promise<void> {
    if ((await this.id()) !== id) throw new AccountChangedError(message);
  }
}
