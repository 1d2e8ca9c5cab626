import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { prefersReducedMotion } from "#ui/shared/layout/layout-queries.ts";
import type { Camera } from "../view/camera.ts";
import { smootherstep } from "../view/guide-stage.ts";
import { distanceBetween, type Viewport } from "../view-geometry.ts";

/**
 * Takes the view to the target so that a newcomer can follow, unless somebody stops it on the way. The returned function
 * stops it too, and does nothing once another movement has begun.
 */
export const animateViewport = (camera: Camera, target: Viewport): (() => void) => {
  if (prefersReducedMotion()) {
    camera.jumpTo(target);
    return () => {};
  }
  const start = camera.viewport;
  // It has no element: the camera moves every layer of the board. Whoever wants to move along reads its progress.
  const animation = new Animation(new KeyframeEffect(null, null, travelMs(start, target)));
  animation.id = "guide-viewport";
  animation.startTime = document.timeline.currentTime;
  camera.follow(animation, target, (progress) => viewOnTheWay(start, target, smootherstep(progress)));
  sendInterfaceEvent("mossferry:guide-viewport-motion", { animation, start, target });
  return () => {
    if (animation.playState === "running") camera.stop();
  };
};

const travelMs = (start: Viewport, target: Viewport): number => {
  const zooming = 650 + Math.abs(Math.log(target.zoom / start.zoom)) * 400;
  return Math.min(1200, Math.max(zooming, 450 + distanceBetween(start, target) * 0.65));
};

/** The zoom changes by even factors, and the view moves in step with it: so the target stays in sight. */
export const viewOnTheWay = (start: Viewport, target: Viewport, share: number): Viewport => {
  const zoom = start.zoom * (target.zoom / start.zoom) ** share;
  const change = target.zoom - start.zoom;
  const moved = Math.abs(change) > 0.00001 ? (zoom - start.zoom) / change : share;
  return { x: start.x + (target.x - start.x) * moved, y: start.y + (target.y - start.y) * moved, zoom };
};
