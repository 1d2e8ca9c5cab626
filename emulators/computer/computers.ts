import { join } from "node:path";
import type { EmulatedBackend } from "#emulators/backend/backend-host.ts";
import type { EmulatedHost } from "#emulators/network/emulated-host.ts";
import { type Computer, startComputer } from "./computer.ts";
import { signInComputer } from "./computer-account.ts";

/** The backend, and a computer with agents for every account whose phone asks it anything. */
export const withComputers = (backend: EmulatedBackend, folder: string): EmulatedHost => {
  const computers = new Map<string, Promise<Computer>>();
  const meet = (request: Request): void => {
    const caller = backend.auth.authenticate(request);
    if (caller?.role !== "authenticated" || computers.has(caller.userId)) return;
    const owner = { id: caller.userId, email: caller.email };
    const computer = startComputer({ account: signInComputer(backend, owner), folder: join(folder, owner.id) });
    computers.set(owner.id, computer);
    computer.catch((error: unknown) => console.error("No emulated computer could be started", error));
  };
  return {
    ...backend,
    handle: (request) => {
      meet(request);
      return backend.handle(request);
    },
    close: async () => {
      for (const computer of await Promise.allSettled(computers.values())) {
        if (computer.status === "fulfilled") await computer.value.close();
      }
      await backend.close?.();
    },
  };
};
