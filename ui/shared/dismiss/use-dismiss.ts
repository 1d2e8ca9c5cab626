import { useEffect, useEffectEvent } from "react";
import { type DismissLevel, type DismissPress, subscribeToDismiss } from "./dismiss-stack.ts";

/**
 * Takes the phone's back button and the Escape key while `active`. A handler that returns `false` passes the press on;
 * any other takes it. The place in the stack is that of the moment it became active, however often the handler changes.
 */
export const useDismiss = (
  active: boolean,
  handler: (press: DismissPress) => unknown,
  level: DismissLevel = "dialog",
): void => {
  const handle = useEffectEvent((press: DismissPress) => handler(press) !== false);
  useEffect(() => (active ? subscribeToDismiss((press) => handle(press), level) : undefined), [active, level]);
};
