import type { CSSProperties } from "react";
import "./progress-bar.css";

/** Work that can say how far it is. */
export const ProgressBar = ({ label, percent }: { readonly label: string; readonly percent: number }) => (
  <span
    className="progress-bar"
    role="progressbar"
    aria-label={label}
    aria-valuemin={0}
    aria-valuemax={100}
    aria-valuenow={percent}
    style={{ "--done": `${percent}%` } as CSSProperties}
  />
);
