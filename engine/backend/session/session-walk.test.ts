import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { wait } from "#engine/shared/async.ts";
import { backendAnonKey, backendBaseUrl, oauthClientId } from "#engine/shared/build-settings.ts";
import { seededRandom } from "#engine/store/testing/seeded-random.ts";
import { OAuthSessionManager } from "./session-manager.ts";
import { decodeJwtPayload } from "./session-record.ts";
import { legacySessionKeys } from "./stored-sessions.ts";
import { createUnsteadyWorld } from "./testing/unsteady-world.ts";

let backend: EmulatedBackend;
let network: InProcessNetwork;
beforeAll(async () => {
  backend = await createBackend();
  network = createNetwork([backend]);
});
afterAll(() => network.close());
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterEach(() => void vi.useRealTimers());

const passMinutes = (minutes: number): void => void vi.setSystemTime(Date.now() + minutes * 60_000);

/**
 * Some days on a phone: people sign in, switch, forget and sign out while requests want tokens, the storage fails or
 * forgets, and the network loses, delays and mixes up answers.
 */
test.each([1, 2, 3, 4, 5, 6])(
  "nobody is signed out by chance, nobody comes back, nobody is mixed up (%i)",
  async (seed) => {
    const random = seededRandom(seed);
    const chance = (share: number): boolean => random() < share;
    const world = createUnsteadyWorld(backend, network, random);
    const first = await backend.auth.accounts.create();
    const people = [first, ...(await Promise.all([1, 2, 3].map(() => backend.auth.accounts.create())))];
    const anyone = () => people[Math.floor(random() * people.length)] ?? first;

    const start = (): OAuthSessionManager =>
      new OAuthSessionManager(world.store, {
        baseUrl: backendBaseUrl,
        apiKey: backendAnonKey,
        clientId: oauthClientId,
        fetch: world.fetch,
        now: Date.now,
      });
    const { access_token, refresh_token } = await world.openSession(first, "legacy");
    world.texts.set(legacySessionKeys[1], JSON.stringify({ access_token, refresh_token, user: { id: first.id } }));
    let phone = start();

    /** Who must be signed in and who must not. After an action that failed it may be either. */
    const signedIn = new Set([first.id]);
    const signedOut = new Set<string>();
    const changeAccount = async (): Promise<void> => {
      const person = anyone();
      if (chance(0.4)) return await phone.switchAccount(person.id);
      if (chance(0.6)) {
        signedOut.delete(person.id);
        await phone.setTokenResponse({ ...(await world.openSession(person)) });
        signedIn.add(person.id);
        world.refused.delete(person.id);
        return;
      }
      await phone.initialize();
      const { userId: activeId } = phone.snapshot();
      const leaving = activeId && chance(0.5) ? activeId : person.id;
      signedIn.delete(leaving);
      await (leaving === activeId ? phone.clear() : phone.forgetAccount(leaving));
      signedOut.add(leaving);
    };

    const mixedUp: string[] = [];
    const requestToken = async (id: string): Promise<void> => {
      const tokens = phone.accountTokens(id);
      let token = await tokens.accessToken();
      if (token && chance(0.3)) token = await tokens.refreshAccessToken(token);
      if (token && decodeJwtPayload(token)?.sub !== id) mixedUp.push(id);
    };
    let requests: Promise<void>[] = [];
    /** The app has a quiet moment before the phone closes it. */
    const restart = async (): Promise<void> => {
      world.isCalm = true;
      await Promise.all(requests);
      requests = [];
      for (const { id } of people) await requestToken(id).catch(() => undefined);
      phone = start();
    };

    for (let step = 0; step < 250; step += 1) {
      if (chance(0.7)) requests.push(requestToken(anyone().id).catch(() => undefined));
      else if (chance(0.5)) await changeAccount().catch(() => undefined);
      else passMinutes(random() * 90);
      if (chance(0.3)) await wait(random() * 5);
      if (chance(0.02)) await restart();
      world.isCalm = false;
    }

    await restart();
    passMinutes(120);
    const usable: string[] = [];
    for (const { id } of people) {
      const token = await phone.accountTokens(id).accessToken();
      if (token && backend.auth.callerOf(token)) usable.push(id);
    }
    expect([...world.faults, ...mixedUp]).toEqual([]);
    expect(usable).toEqual(expect.arrayContaining([...signedIn].filter((id) => !world.refused.has(id))));
    expect(usable.filter((id) => signedOut.has(id))).toEqual([]);
  },
);
