import { useEffect, useState } from "react";

const momentMs = 1_000;

/** Whether something has been going on for more than a moment. Routine work that ends sooner would only flicker. */
export const useLasting = (isGoingOn: boolean): boolean => {
  const [lasts, setLasts] = useState(false);
  useEffect(() => {
    if (!isGoingOn) return undefined;
    const timer = setTimeout(setLasts, momentMs, true);
    return () => {
      clearTimeout(timer);
      setLasts(false);
    };
  }, [isGoingOn]);
  return isGoingOn && lasts;
};
