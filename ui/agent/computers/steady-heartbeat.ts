import { deviceFreshnessMs, type RemoteDevice } from "#engine/remote/devices/device-records.ts";

/**
 * A heartbeat alone is no news and must render nothing: the record keeps the last one until that is half way to counting
 * as offline.
 */
export const withSteadyHeartbeat = (device: RemoteDevice, known: RemoteDevice | null | undefined): RemoteDevice => {
  if (known?.id !== device.id) return device;
  const isRecent = Math.abs(Date.now() - Date.parse(known.last_seen)) < deviceFreshnessMs / 2;
  return isRecent ? { ...device, last_seen: known.last_seen } : device;
};
