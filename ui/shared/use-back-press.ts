import { useEffect, useEffectEvent } from "react";
import { type BackPressLevel, takeBackPresses } from "./back-presses.ts";

/**
 * Takes the phone's back button while `active`. A handler that answers `false` passes the press on; any other takes it.
 * The place in the stack is that of the moment it became active, however often the handler changes.
 */
export const useBackPress = (active: boolean, handler: () => unknown, level: BackPressLevel = "dialog"): void => {
  const handle = useEffectEvent(() => handler() !== false);
  useEffect(() => (active ? takeBackPresses(() => handle(), level) : undefined), [active, level]);
};
