/*
 * Builds the in-process surroundings of a test: one network that joins a backend and a model host,
 * both running at the noWait pace. The backend is awaited first, because the network is made from
 * finished hosts.
 */
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { createModelHost } from "#emulators/models/model-host.ts";
import { noWait } from "#emulators/models/pace.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";

/** What the phones of a test reach. */
export interface World {
  readonly backend: EmulatedBackend;
  readonly network: InProcessNetwork;
}

export type Person = Awaited<ReturnType<EmulatedBackend["auth"]["accounts"]["create"]>>;

export const openWorld = async (): Promise<World> => {
  const backend = await createBackend({ pace: noWait });
  return { backend, network: createNetwork([backend, createModelHost({ pace: noWait, standsInForVendors: true })]) };
};
