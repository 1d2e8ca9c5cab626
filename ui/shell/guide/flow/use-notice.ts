import { useEffect, useEffectEvent } from "react";
import { type InterfaceEvents, onInterfaceEvent } from "#ui/shared/interface-events.ts";

/** Hears what other parts of the page announce, for as long as the component is there. */
export const useNotice = <Name extends keyof InterfaceEvents>(
  name: Name,
  listener: (detail: InterfaceEvents[Name]) => void,
): void => {
  const hear = useEffectEvent(listener);
  useEffect(() => onInterfaceEvent(name, (detail) => hear(detail)), [name]);
};
