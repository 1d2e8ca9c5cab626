import { useEffect, useEffectEvent } from "react";
import { onWindowEvent, type WindowEventName, type WindowEvents } from "#engine/shared/window-events.ts";

/** Hears what other parts of the page announce, for as long as the component is there. */
export const useNotice = <Name extends WindowEventName>(
  name: Name,
  listener: (detail: WindowEvents[Name]) => void,
): void => {
  const hear = useEffectEvent(listener);
  useEffect(() => onWindowEvent(name, (detail) => hear(detail)), [name]);
};
