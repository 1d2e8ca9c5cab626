import { useCallback, useEffect, useRef, useState } from "react";
import { liesIn } from "#ui/shared/event-targets.ts";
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

/** Escape ends it, unless that press closes something that lies over the panel. */
export const useFullScreen = (): readonly [isOn: boolean, setOn: (on: boolean) => void] => {
  const [isOn, setOn] = useState(false);
  useEffect(() => {
    if (!isOn) return undefined;
    const onKeyDown = ({ key, defaultPrevented, isComposing, target }: KeyboardEvent): void => {
      if (key === "Escape" && !defaultPrevented && !isComposing && !liesIn(target, "dialog")) setOn(false);
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [isOn]);
  return [isOn, setOn];
};
