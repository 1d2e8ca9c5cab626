import { createContext } from "react";

/**
 * Told when something has come into a text that is being read, and has pushed all behind it down by so many pixels. True
 * when that is out of sight, and the view has moved along.
 */
export type FollowPushedText = (block: HTMLElement, pixels: number) => boolean;

export const PushedTextContext = createContext<FollowPushedText>(() => false);
