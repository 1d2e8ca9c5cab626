import { useEffect, useState } from "react";
import "./wait-box.css";

interface WaitBoxProps {
  /** What is under way. */
  readonly label: string;
  /** Says for how long. */
  readonly elapsedText?: (seconds: number) => string;
  /** What to say when it takes longer than usual. */
  readonly hint?: string;
  readonly hintAfterSeconds?: number;
}

/** Work that cannot say how far it is. It stands above what it will change, which stays in sight. */
export const WaitBox = ({ label, elapsedText, hint, hintAfterSeconds = 20 }: WaitBoxProps) => {
  const seconds = useElapsedSeconds();
  return (
    <div className="wait-box">
      <p role="status">{label}</p>
      {elapsedText && <small>{elapsedText(seconds)}</small>}
      <span className="ferry-line" role="progressbar" aria-label={label} />
      {hint && seconds >= hintAfterSeconds && (
        <small className="is-hint" role="status">
          {hint}
        </small>
      )}
    </div>
  );
};

/** Whole seconds since the component came on screen. */
const useElapsedSeconds = (): number => {
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    const startedAt = performance.now();
    const timer = setInterval(() => setSeconds(Math.floor((performance.now() - startedAt) / 1_000)), 1_000);
    return () => clearInterval(timer);
  }, []);
  return seconds;
};
