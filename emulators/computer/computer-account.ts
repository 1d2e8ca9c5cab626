import type { EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { createBackendClient } from "#engine/backend/http/backend-client.ts";
import type { RelayAccount } from "#engine/remote/relay/relay-connection.ts";
import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";

export interface ComputerOwner {
  readonly id: string;
  readonly email: string;
}

/** The way to the backend of a computer that is signed in to this account. The faults of the phones' network do not meet it. */
export const signInComputer = ({ auth, handle }: EmulatedBackend, owner: ComputerOwner): RelayAccount => ({
  userId: async () => owner.id,
  clientOf: (_userId, signal) =>
    createBackendClient({
      url: backendBaseUrl,
      apiKey: backendAnonKey,
      accessToken: async () => auth.accessTokenFor(owner),
      fetch: (input, init) => handle(new Request(input, init)),
      signal: signal && (() => signal),
    }),
});
