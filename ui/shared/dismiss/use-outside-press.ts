import { type RefObject, useEffect, useEffectEvent } from "react";

/** Reports a press that begins anywhere but in the given elements, before anything on the page can stop it. */
export const useOutsidePress = (inside: readonly RefObject<Element | null>[], onPress: () => void): void => {
  const onPointerDown = useEffectEvent((event: PointerEvent) => {
    const path = event.composedPath();
    if (!inside.some(({ current }) => current && path.includes(current))) onPress();
  });
  useEffect(() => {
    const listener = (event: PointerEvent): void => onPointerDown(event);
    window.addEventListener("pointerdown", listener, true);
    return () => window.removeEventListener("pointerdown", listener, true);
  }, []);
};
