import type { Area } from "#ui/shared/viewport.ts";
import { bottomOf, clamp, gapBetween, rightOf } from "./areas.ts";

export interface CoachPlace {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  /** How high the coach may become before it scrolls. With 0 it is out of sight. */
  readonly maxHeight: number;
}

const gap = 12;
const nearestGap = 8;
/** In less room nobody could read the coach. Beside a keyboard its title must do. */
const leastRoom = { width: 160, height: 80, heightWhileTyping: 64 };

/**
 * Moves the coach off the composer, into the side that shows most of it. There it may become narrower and lower. Where no
 * side has room, who types comes first.
 */
export const besideComposer = (
  usable: Area,
  planned: CoachPlace,
  height: number,
  composer: Area,
  isTyping: boolean,
): CoachPlace => {
  const size = { width: planned.width, height: Math.min(height, planned.maxHeight) };
  if (gapBetween({ ...planned, ...size }, composer) >= nearestGap) return planned;

  const shownIn = (room: Area): number => Math.min(room.width, size.width) * Math.min(room.height, size.height);
  const leastHeight = isTyping ? leastRoom.heightWhileTyping : leastRoom.height;
  const [room] = roomsAround(usable, composer)
    .filter(({ width, height }) => width >= leastRoom.width && height >= leastHeight)
    .sort((one, other) => shownIn(other) - shownIn(one));
  if (!room) return isTyping ? { ...planned, maxHeight: 0 } : planned;
  const width = Math.min(size.width, room.width);
  return {
    left: clamp(planned.left, room.left, rightOf(room) - width),
    top: clamp(planned.top, room.top, bottomOf(room) - Math.min(size.height, room.height)),
    width,
    maxHeight: room.height,
  };
};

/** Left, right, above and below, as far as the usable area goes. */
const roomsAround = (usable: Area, composer: Area): Area[] => {
  const [left, top] = [usable.left + gap, usable.top + gap];
  const [width, height] = [usable.width - 2 * gap, usable.height - 2 * gap];
  const afterComposer = { left: rightOf(composer) + gap, top: bottomOf(composer) + gap };
  return [
    { left, top, width: composer.left - gap - left, height },
    { left: afterComposer.left, top, width: left + width - afterComposer.left, height },
    { left, top, width, height: composer.top - gap - top },
    { left, top: afterComposer.top, width, height: top + height - afterComposer.top },
  ];
};
