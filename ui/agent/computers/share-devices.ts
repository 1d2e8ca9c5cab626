import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { deviceFreshnessMs } from "#engine/remote/devices/device-records.ts";
import { shareStructure } from "#ui/store/structural-sharing.ts";

/**
 * The computers as last read, with the records of the previous list wherever they tell the same. A heartbeat alone is no
 * news: a record keeps its last one until that is half way to counting as offline.
 */
export const shareDevices = (
  previous: readonly RemoteDevice[],
  devices: readonly RemoteDevice[],
  now: number = Date.now(),
): readonly RemoteDevice[] => {
  const before = new Map(previous.map((device) => [device.id, device]));
  return shareStructure(
    previous,
    devices.map((device) => {
      const lastSeen = before.get(device.id)?.last_seen ?? "";
      const isRecent = Math.abs(now - Date.parse(lastSeen)) < deviceFreshnessMs / 2;
      return isRecent ? { ...device, last_seen: lastSeen } : device;
    }),
  );
};
