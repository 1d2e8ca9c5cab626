import { useEffect, useState } from "react";

const momentMs = 1_000;

/** True once the flag has been set for more than a moment. Routine work that ends sooner would only flicker. */
export const useDelayedFlag = (isSet: boolean): boolean => {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    if (!isSet) return undefined;
    const timer = setTimeout(setLate, momentMs, true);
    return () => {
      clearTimeout(timer);
      setLate(false);
    };
  }, [isSet]);
  return isSet && isLate;
};
