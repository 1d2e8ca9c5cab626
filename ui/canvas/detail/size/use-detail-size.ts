import { useCallback, useRef, useState } from "react";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { appStore } from "#ui/store/app-store.ts";
import { clampFontSize, readFontSize, readPreferredWidth, saveFontSize, savePreferredWidth } from "./detail-size.ts";

/** The width that the reader gave the panel on the open canvas. The styles keep it inside the window. */
export const usePreferredWidth = (): readonly [width: number, setWidth: (width: number) => void] => {
  const [canvasId] = useState(() => appStore.getState().currentCanvasId);
  const [width, setWidth] = useState(() => readPreferredWidth(canvasId));
  const resize = (wanted: number): void => {
    savePreferredWidth(canvasId, wanted);
    setWidth(wanted);
  };
  return [width, resize];
};

export type ChangeFontSize = (change: (size: number) => number) => void;

export const useFontSize = (): readonly [size: number, changeSize: ChangeFontSize] => {
  const [size, setSize] = useState(readFontSize);
  // Several notches of a wheel can come between two renders.
  const latest = useRef(size);
  const changeSize = useCallback<ChangeFontSize>((change) => {
    latest.current = clampFontSize(change(latest.current));
    saveFontSize(latest.current);
    setSize(latest.current);
  }, []);
  return [size, changeSize];
};

/** Escape ends it, once nothing lies over the panel any more. Back is the shell's. */
export const useFullScreen = (): readonly [isOn: boolean, setOn: (on: boolean) => void] => {
  const [isOn, setOn] = useState(false);
  useDismiss(isOn, ({ by }) => by === "escape" && setOn(false));
  return [isOn, setOn];
};
