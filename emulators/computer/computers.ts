/*
 * Stands in front of the backend and watches who calls: the first signed-in request of an account
 * opens a computer for it, and the request then goes on to the backend without waiting for that
 * start. The map keeps the promises of computers, not the computers, so that close can also wait
 * for those still starting.
 */
import { join } from "node:path";
import type { EmulatedBackend } from "#emulators/backend/backend-host.ts";
import type { EmulatedHost } from "#emulators/network/emulated-host.ts";
import { type Computer, startComputer } from "./computer.ts";
import { type ComputerOwner, signInComputer } from "./computer-account.ts";

/** The backend, and a computer with agents for every account whose phone asks it anything. */
export const withComputers = (backend: EmulatedBackend, folder: string): EmulatedHost => {
  const computers = new Map<string, Promise<Computer>[]>();

  const open = (owner: ComputerOwner, name?: string): void => {
    const own = computers.get(owner.id) ?? [];
    const computer = startComputer({
      account: signInComputer(backend, owner),
      name,
      folder: join(folder, owner.id, String(own.length + 1)),
      openAnother: (next) => open(owner, next),
    });
    computer.catch((error: unknown) => console.error("An emulated computer could not start", error));
    computers.set(owner.id, [...own, computer]);
  };

  return {
    ...backend,
    handle: (request) => {
      const caller = backend.auth.authenticate(request);
      // open fills the map before it returns, so a second request during the start opens no
      // further computer.
      if (caller?.role === "authenticated" && !computers.has(caller.userId)) {
        open({ id: caller.userId, email: caller.email });
      }
      return backend.handle(request);
    },
    close: async () => {
      // A computer that failed to start does not keep the others from closing. The backend goes
      // last, after the computers have said goodbye.
      const started = await Promise.allSettled([...computers.values()].flat());
      await Promise.all(
        started.map(async (outcome) => outcome.status === "fulfilled" && (await outcome.value.close())),
      );
      await backend.close?.();
    },
  };
};
