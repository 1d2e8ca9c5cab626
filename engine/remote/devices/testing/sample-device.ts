/*
 * Builds complete device, canvas and turn records from fixed defaults, with the caller's fields
 * spread last so that they win. The merge is shallow: an `instance` passed in the snapshot
 * replaces the default one whole.
 */
import type { DeviceSnapshot, RemoteCanvas, RemoteDevice, RemoteTurn } from "../device-records.ts";

/** Reports with plain values, for tests that care about a few fields. */
export const sampleDevice = (
  fields: Partial<Omit<RemoteDevice, "snapshot">> = {},
  snapshot: Partial<DeviceSnapshot> = {},
): RemoteDevice => ({
  id: "device",
  name: "Mac",
  epoch: "epoch",
  enabled: true,
  last_seen: new Date().toISOString(),
  snapshot: { machineId: "machine", instance: { profile: "release" }, ready: true, canvases: [], ...snapshot },
  ...fields,
});

export const sampleCanvas = (fields: Partial<RemoteCanvas> = {}): RemoteCanvas => ({
  id: "canvas",
  activeNodeIds: [],
  turns: [],
  ...fields,
});

/**
 * Turns built without an `id` all share "turn", so a test that needs two must tell them apart.
 */
export const sampleTurn = (fields: Partial<RemoteTurn> = {}): RemoteTurn => ({
  id: "turn",
  parentId: null,
  status: "streaming",
  userMessage: "Hi",
  assistantMessage: "",
  reasoningMessage: "",
  error: null,
  ...fields,
});
