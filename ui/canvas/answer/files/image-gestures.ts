/*
 * Turns pointer and wheel events on a stage into a CSS transform of the picture in it. The
 * handlers share the fitted size, the current transform and the pointers that are down; each step
 * is computed from these by the imported functions and applied by `show`. Nothing moves until the
 * picture has loaded and been fitted, and each new fit starts again from rest.
 */
import {
  distance,
  type FittedImage,
  fitImage,
  gestureStep,
  type ImageTransform,
  type Point,
  restingTransform,
  zoomAround,
} from "./image-viewer-transform.ts";

const tapSlop = 8;

/**
 * Fits the picture into its stage and lets fingers, mouse and wheel zoom and pan it. `onTap` hears of a click that ended
 * no such gesture. Returns the function that stops it all.
 */
export const enableZoomAndPan = (stage: HTMLElement, picture: HTMLImageElement, onTap: () => void): (() => void) => {
  let fitted: FittedImage | null = null;
  let transform = restingTransform;
  // A map keeps its insertion order, also when a value is replaced, so the lists before and after
  // a move name the fingers in the same order.
  const pointers = new Map<number, Point>();
  let pressStart: Point = { x: 0, y: 0 };
  let moved = false;

  const show = (next: ImageTransform): void => {
    transform = next;
    picture.style.transform = `translate(${next.x}px, ${next.y}px) scale(${next.scale})`;
    stage.toggleAttribute("data-zoomed", next.scale > 1);
  };

  const fit = (): void => {
    const natural = { width: picture.naturalWidth, height: picture.naturalHeight };
    // Without a loaded picture or a laid out stage there is no ratio to compute.
    if (natural.width === 0 || stage.clientWidth === 0) return;
    fitted = fitImage(natural, { width: stage.clientWidth, height: stage.clientHeight });
    picture.style.width = `${fitted.size.width}px`;
    picture.style.height = `${fitted.size.height}px`;
    pointers.clear();
    show(restingTransform);
  };

  const pointOf = ({ clientX, clientY }: MouseEvent): Point => {
    const { left, top, width, height } = stage.getBoundingClientRect();
    return { x: clientX - left - width / 2, y: clientY - top - height / 2 };
  };

  const press = (event: PointerEvent): void => {
    if (event.button !== 0) return;
    // The first finger starts a new gesture; a further one marks it as moved, so a pinch never
    // ends as a tap.
    moved = pointers.size > 0;
    pressStart = pointOf(event);
    pointers.set(event.pointerId, pressStart);
    stage.setPointerCapture(event.pointerId);
  };

  const move = (event: PointerEvent): void => {
    if (!pointers.has(event.pointerId)) return;
    const before = [...pointers.values()];
    const point = pointOf(event);
    pointers.set(event.pointerId, point);
    // Once true it stays true, so a finger that returns to its start is still no tap.
    moved ||= distance(point, pressStart) > tapSlop;
    if (fitted) show(gestureStep(fitted, transform, before, [...pointers.values()]));
  };

  // Capture is lost after a lifted finger and after a cancelled pointer, so this covers both.
  const release = (event: PointerEvent): void => void pointers.delete(event.pointerId);

  const zoomByWheel = (event: WheelEvent): void => {
    event.preventDefault();
    // The exponent makes equal turns cancel out: a delta of -100 zooms by about 2.72, and +100 by
    // about 0.37.
    if (fitted) show(zoomAround(fitted, transform, Math.exp(-event.deltaY * 0.01), pointOf(event)));
  };

  const listening = new AbortController();
  const { signal } = listening;
  picture.addEventListener("load", fit, { signal });
  stage.addEventListener("pointerdown", press, { signal });
  stage.addEventListener("pointermove", move, { signal });
  stage.addEventListener("lostpointercapture", release, { signal });
  stage.addEventListener("wheel", zoomByWheel, { signal, passive: false });
  // The click, not the lifted finger: closing earlier would hand that click to whatever lies below.
  stage.addEventListener("click", () => moved || onTap(), { signal });
  const sizes = new ResizeObserver(fit);
  // The observer also reports once at the start, which fits a picture that had loaded before the
  // listener was added.
  sizes.observe(stage);

  return () => {
    listening.abort();
    sizes.disconnect();
  };
};
