import type { Account } from "#emulators/backend/auth/accounts.ts";
import type { TokenResponse } from "#emulators/backend/auth/token-requests.ts";
import type { EmulatedBackend } from "#emulators/backend/backend-host.ts";
import type { InProcessNetwork } from "#emulators/network/in-process-network.ts";
import type { SessionStore } from "#engine/platform/secure-store.ts";
import { wait } from "#engine/shared/async.ts";
import { decodeJwtPayload, parseStoredSession } from "../session-record.ts";

/**
 * A phone and a network that fail by chance until they are told to be calm. What goes wrong with the sessions on the way
 * is noted in `faults`.
 */
export interface UnsteadyWorld {
  readonly texts: Map<string, string>;
  readonly store: SessionStore;
  readonly fetch: typeof fetch;
  /** A new session at the backend. */
  openSession(account: Account, kind?: "legacy"): Promise<TokenResponse>;
  /** The accounts whose last refresh got lost on the way back, so that the backend rightly refuses them. */
  readonly refused: Set<string>;
  readonly faults: readonly string[];
  isCalm: boolean;
}

export const createUnsteadyWorld = (
  backend: EmulatedBackend,
  network: InProcessNetwork,
  random: () => number,
): UnsteadyWorld => {
  const texts = new Map<string, string>();
  const refused = new Set<string>();
  const faults: string[] = [];
  const owners = new Map<string, Account>();
  const lostTrades = new Set<string>();
  let last: { readonly answer: Response; readonly owner: Account | undefined } | null = null;
  const goesWrong = (share: number): boolean => !world.isCalm && random() < share;

  const inspect = (text: string): void => {
    const sessions = text.startsWith("[") ? (JSON.parse(text) as string[]) : [text];
    for (const session of sessions.map(parseStoredSession)) {
      const owner = owners.get(session?.refreshToken ?? "");
      const tokenOwner = decodeJwtPayload(session?.accessToken ?? "")?.sub;
      const isOwn = session?.userId === owner?.id && session?.email === owner?.email && tokenOwner === owner?.id;
      if (!owner || !isOwn) faults.push(`A record of ${session?.email} holds what is another's`);
    }
  };

  const world: UnsteadyWorld = {
    isCalm: false,
    texts,
    refused,
    faults,

    store: {
      getItem: async (key) => {
        await nextTurn();
        if (goesWrong(0.02)) throw new Error("The keychain is locked");
        return texts.get(key) ?? null;
      },
      setItem: async (key, text) => {
        inspect(text);
        await nextTurn();
        if (goesWrong(0.04)) throw new Error("The keychain is locked");
        if (!goesWrong(0.04)) texts.set(key, text);
        if (goesWrong(0.04)) throw new Error("The keychain gave no answer");
      },
      removeItem: async (key) => {
        await nextTurn();
        if (!goesWrong(0.1)) texts.delete(key);
      },
    },

    fetch: async (input, init) => {
      const body = String(init?.body);
      const token = new URLSearchParams(body).get("refresh_token") ?? JSON.parse(body).refresh_token;
      const owner = owners.get(token);
      if (goesWrong(0.05)) throw new TypeError("Failed to fetch");
      if (goesWrong(0.05)) return new Response("<h1>Bad gateway</h1>", { status: random() < 0.5 ? 200 : 502 });
      // A proxy that gives one account what was meant for another.
      if (last && last.owner !== owner && goesWrong(0.1)) return last.answer.clone();

      const answer = await network.fetch(input, init);
      if (answer.ok && owner) {
        last = { answer: answer.clone(), owner };
        owners.set((await answer.clone().json()).refresh_token, owner);
        if (goesWrong(0.03)) {
          lostTrades.add(token);
          throw new TypeError("Failed to fetch");
        }
      } else if (owner && lostTrades.has(token)) refused.add(owner.id);
      else faults.push(`${answer.status} for a refresh token that was used before`);
      if (random() < 0.3) await wait(random() * 10);
      return answer;
    },

    openSession: async (account, kind) => {
      const session = await backend.auth.openSession(account, kind);
      owners.set(session.refresh_token, account);
      return session;
    },
  };
  return world;
};

const nextTurn = (): Promise<void> => new Promise((done) => void setImmediate(done));
