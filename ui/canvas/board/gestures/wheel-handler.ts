import type { Position } from "#engine/store/records/workspace-state.ts";
import { liesIn } from "#ui/shared/event-targets.ts";
import type { Camera } from "../view/camera.ts";
import { panBy, type Viewport, zoomAbout } from "../view-geometry.ts";
import { pointIn, takeOver } from "./board-targets.ts";

export interface WheelTurn extends Pick<WheelEvent, "deltaMode" | "deltaX" | "deltaY" | "ctrlKey"> {
  /** An old field, which still tells best whether a wheel has notches. */
  readonly wheelDeltaY?: number;
}

/** What `deltaMode` counts in, besides pixels. */
const [lines, pages] = [1, 2];

/** A trackpad pans, and zooms by its pinch as Ctrl with the wheel does. The plain wheel is the canvas component's. */
export const canvasWheelHandler =
  (element: HTMLElement, camera: Camera) =>
  (event: WheelEvent): void => {
    const isNotched = isMouseWheel(event);
    if ((!event.ctrlKey && (isNotched || event.shiftKey)) || liesIn(event.target, ".nowheel")) {
      camera.stop();
      return;
    }
    takeOver(event);
    const pointer = pointIn(element, event);
    const pinchSpeed = navigator.userAgent.includes("Mac") ? 70 : 7;
    if (!event.ctrlKey) camera.jumpTo(scrolledView(camera.viewport, event));
    else if (isNotched) camera.easeTo(zoomedView(camera.destination, event, pointer, 1));
    else camera.jumpTo(zoomedView(camera.viewport, event, pointer, pinchSpeed));
  };

export const isMouseWheel = ({ deltaMode, deltaX, deltaY, ctrlKey, wheelDeltaY = 0 }: WheelTurn): boolean => {
  if (deltaMode === lines || deltaMode === pages) return true;
  const step = Math.abs(deltaY);
  if (deltaX !== 0 || step < 40) return false;
  return (!ctrlKey && Math.abs(wheelDeltaY) === 120) || step % 40 === 0 || step % 50 === 0;
};

const zoomedView = (base: Viewport, { deltaMode, deltaY }: WheelTurn, pointer: Position, speed: number): Viewport => {
  const unit = deltaMode === lines ? 0.05 : deltaMode === pages ? 1 : 0.002;
  return zoomAbout(base, base.zoom * 2 ** (-deltaY * unit * speed), pointer);
};

/** Only a trackpad comes here, and it counts in pixels. */
const scrolledView = (base: Viewport, { deltaX, deltaY }: WheelTurn): Viewport =>
  panBy(base, -deltaX * 0.25, -deltaY * 0.25);
