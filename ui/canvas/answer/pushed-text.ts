import { createContext } from "react";

/** Told of what has come into a text that is being read. True when that is out of sight, and the view moves along. */
export type FollowPushedText = (block: HTMLElement) => boolean;

export const PushedTextContext = createContext<FollowPushedText>(() => false);
