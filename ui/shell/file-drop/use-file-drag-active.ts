import { useEffect, useState } from "react";

/** Some platforms never tell that a drag has left the window. */
const idleMs = 1_500;

/** Whether files from outside are being dragged over the window, which they may then be dropped on anywhere. */
export const useFileDragActive = (): boolean => {
  const [isActive, setActive] = useState(false);
  useEffect(() => followFileDrags(setActive), []);
  return isActive;
};

const followFileDrags = (onChange: (isActive: boolean) => void): (() => void) => {
  const listening = new AbortController();
  const { signal } = listening;
  /** How many elements, one in the other, the drag has entered and not left. */
  let depth = 0;
  let beganInside = false;
  let idle: ReturnType<typeof setTimeout> | undefined;

  const reset = (): void => {
    depth = 0;
    beganInside = false;
    clearTimeout(idle);
    onChange(false);
  };
  const pulse = (): void => {
    clearTimeout(idle);
    idle = setTimeout(reset, idleMs);
    onChange(true);
  };
  const isFileDrag = ({ dataTransfer }: DragEvent): boolean =>
    !beganInside && dataTransfer?.types.includes("Files") === true;

  // Before the page's own handlers, some of which keep such events to themselves.
  const listen = <Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) =>
    window.addEventListener(name, listener, { capture: true, signal });
  listen("dragstart", () => {
    reset();
    beganInside = true;
  });
  listen("dragenter", (event) => {
    if (!isFileDrag(event)) return;
    depth += 1;
    pulse();
  });
  listen("dragover", (event) => {
    if (!isFileDrag(event)) return;
    event.preventDefault();
    pulse();
  });
  listen("dragleave", () => {
    if (beganInside) return;
    depth = Math.max(0, depth - 1);
    if (depth === 0) reset();
  });
  listen("drop", (event) => {
    // Wherever it falls: the web view would leave the app to show the file.
    if (isFileDrag(event)) event.preventDefault();
    reset();
  });
  for (const name of ["dragend", "pointerdown", "touchstart", "blur", "pagehide"] as const) listen(name, reset);
  listen("keydown", ({ key }) => {
    if (key === "Escape") reset();
  });
  const onVisibility = (): void => {
    if (document.hidden) reset();
  };
  document.addEventListener("visibilitychange", onVisibility, { signal });

  return () => {
    listening.abort();
    clearTimeout(idle);
  };
};
