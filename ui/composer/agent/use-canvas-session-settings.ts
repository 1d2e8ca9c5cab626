import type { RemoteSettings } from "#engine/remote/commands/envelope.ts";
import { useCarriedOver } from "./use-carried-over.ts";

/**
 * How the session of the canvas runs, as far as its computer has ever told: what it leaves out now, or while it cannot be
 * reached, is as it was.
 */
export const useCanvasSessionSettings = (
  canvasId: string | null,
  reported: RemoteSettings | null,
): RemoteSettings | null => {
  const known = useCarriedOver<{ readonly canvasId: string; readonly settings: RemoteSettings }>((previous) => {
    if (canvasId === null) return null;
    const settings = previous?.canvasId === canvasId ? previous.settings : null;
    if (!reported) return settings && { canvasId, settings };
    const defined = Object.entries(reported).filter(([, value]) => value !== undefined);
    return { canvasId, settings: { ...settings, ...Object.fromEntries(defined) } };
  });
  return known?.settings ?? null;
};
