import { useCallback, useRef, useState } from "react";
import { pageStorage } from "#engine/shared/page-storage.ts";

type SetFlag = (next: boolean | ((current: boolean) => boolean)) => void;

export const readStoredFlag = (key: string, fallback: boolean): boolean => {
  const stored = pageStorage.getItem(key);
  return stored === "true" || stored === "false" ? stored === "true" : fallback;
};

/** A switch of a view that this device remembers. */
export const useStoredFlag = (key: string, fallback: boolean): readonly [boolean, SetFlag] => {
  const [flag, setFlag] = useState(() => readStoredFlag(key, fallback));
  // Kept outside the render, so that several changes in one event build on each other and each is stored at once.
  const latest = useRef(flag);
  const store = useCallback<SetFlag>(
    (next) => {
      latest.current = typeof next === "function" ? next(latest.current) : next;
      pageStorage.setItem(key, String(latest.current));
      setFlag(latest.current);
    },
    [key],
  );
  return [flag, store];
};
