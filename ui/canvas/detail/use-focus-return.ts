import { type RefObject, useLayoutEffect } from "react";
import { appStore } from "#ui/store/app-store.ts";

/** Whoever closes the panel by keys goes on at its card on the canvas, and not at the top of the page. */
export const useFocusReturn = (panelRef: RefObject<HTMLElement | null>): void =>
  useLayoutEffect(() => {
    const panel = panelRef.current;
    return () => {
      const { selectedNodeId } = appStore.getState();
      if (selectedNodeId === null || !panel?.contains(document.activeElement)) return;
      const card = document.querySelector<HTMLElement>(`.react-flow__node[data-id="${CSS.escape(selectedNodeId)}"]`);
      card?.focus({ preventScroll: true });
    };
  }, [panelRef]);
