import { useEffect, useState } from "react";

/** The time, as exact as "5 minutes ago" needs it. */
export const useMinutes = (): number => {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 60_000);
    return () => clearInterval(timer);
  }, []);
  return now;
};
