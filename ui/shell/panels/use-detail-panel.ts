import { useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { createStore, useStore } from "zustand";
import { pageStorage } from "#engine/shared/page-storage.ts";
import { readStoredFlag } from "#ui/shared/stored-flag.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { slideDetailOut } from "./detail-close-animation.ts";

/** Opens and closes the detail panel. One object for the life of the workspace. */
export interface DetailPanelHandle {
  readonly open: () => void;
  /** The promise ends when the panel is out of sight, or is wanted again. */
  readonly close: () => Promise<void>;
  /** False already while the panel is still sliding out. */
  readonly isWanted: () => boolean;
}

/** A close that is called off has no end. */
type CloseListener = (moment: "start" | "end") => void;

const lastChoiceKey = "mossferry.detailOpen";
const canvasChoiceKey = (canvasId: string): string => `${lastChoiceKey}.${canvasId}`;

/** Whether the panel is on screen, which each canvas remembers for itself. */
export const useDetailPanel = (onClose: CloseListener): readonly [visible: boolean, DetailPanelHandle] => {
  const latestOnClose = useRef(onClose);
  useLayoutEffect(() => {
    latestOnClose.current = onClose;
  });
  const [panel] = useState(() => createDetailPanel((moment) => latestOnClose.current(moment)));
  useLayoutEffect(panel.followCanvases, []);

  // Judged after the render, so that whoever selects a card and opens the panel in one go has done both by then.
  const canvasId = useAppStore((state) => state.currentCanvasId);
  const selected = useAppStore((state) => state.selectedNodeId !== null);
  useLayoutEffect(() => panel.followSelection(canvasId, selected), [panel, canvasId, selected]);

  return [useStore(panel.shown) && selected, panel];
};

const createDetailPanel = (onClose: CloseListener) => {
  const shown = createStore(() => opensWithCanvas(appStore.getState()));
  let hadSelection = appStore.getState().selectedNodeId !== null;
  /** Set while the panel slides out. */
  let callOffClose: (() => void) | null = null;
  let closed = Promise.resolve();

  const show = (open: boolean): void => {
    callOffClose?.();
    callOffClose = null;
    shown.setState(open);
  };

  const open = (): void => {
    rememberChoice(true);
    show(true);
  };

  const close = (): Promise<void> => {
    rememberChoice(false);
    if (!callOffClose) {
      onClose("start");
      closed = new Promise(slideOut);
    }
    return closed;
  };

  const slideOut = (resolve: () => void): void => {
    const finish = (): void => {
      callOffClose = null;
      onClose("end");
      shown.setState(false);
      resolve();
    };
    const putBack = slideDetailOut(() => flushSync(finish));
    if (putBack) {
      callOffClose = () => {
        putBack();
        resolve();
      };
    } else {
      finish();
    }
  };

  return {
    shown,
    open,
    close,
    isWanted: () => shown.getState() && !callOffClose,

    /** In step with the store, so that no canvas is ever rendered with the panel of the one before. */
    followCanvases: (): (() => void) => {
      const unsubscribe = appStore.subscribe((state, previous) => {
        if (state.currentCanvasId === previous.currentCanvasId) return;
        hadSelection = state.selectedNodeId !== null;
        show(opensWithCanvas(state));
      });
      return () => {
        unsubscribe();
        callOffClose?.();
      };
    },

    followSelection: (canvasId: string | null, selected: boolean): void => {
      const firstSelection = selected && !hadSelection;
      hadSelection = selected;
      if (canvasId !== null && !selected) void close();
      else if (firstSelection && !callOffClose && !isGuideShowingCanvas()) {
        if (wasDetailOpen()) open();
        else void close();
      }
    },
  };
};

/** The guide for newcomers lets the user choose a card there, and opens the panel itself. */
const isGuideShowingCanvas = (): boolean =>
  document.querySelector('[data-guide-stage="select"], [data-guide-stage="finish"]') !== null;

/** Whether the panel was on screen the last time that somebody opened or closed it. */
export const wasDetailOpen = (): boolean => readStoredFlag(lastChoiceKey, false);

const opensWithCanvas = ({ currentCanvasId, selectedNodeId }: AppState): boolean =>
  currentCanvasId !== null && selectedNodeId !== null && readStoredFlag(canvasChoiceKey(currentCanvasId), false);

const rememberChoice = (open: boolean): void => {
  const { currentCanvasId } = appStore.getState();
  pageStorage.setItem(lastChoiceKey, String(open));
  if (currentCanvasId !== null) pageStorage.setItem(canvasChoiceKey(currentCanvasId), String(open));
};
