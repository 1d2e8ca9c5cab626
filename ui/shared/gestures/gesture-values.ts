import { isPhonePlatform } from "../layout/page-platform.ts";

/** How long a finger rests on a handle or a card before it drags it. */
export const dragHoldMs = 350;
/** How long it rests on something that has a menu or an explanation. */
export const menuHoldMs = 500;
/** Milliseconds of vibration for a long press, where no native side answers it. */
export const longPressVibration = 10;

/** Off in a wide plain browser, where a mouse selects the text of cards. */
export const usesTouchGestures = (platform: string | undefined, isMobileLayout: boolean): boolean =>
  isMobileLayout || isPhonePlatform(platform);

/** Whether a finger has moved further than one that only means to rest. */
export const exceedsPanSlop = (dx: number, dy: number): boolean => Math.hypot(dx, dy) > 10;

export const toCanvasDistance = (screenDistance: number, zoom: number): number => screenDistance / zoom;
