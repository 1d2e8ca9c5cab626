import { ActionIcon } from "../icons/action-icon.tsx";
import "./status-line.css";

export interface Status {
  readonly text: string;
  /** What to do about it. */
  readonly advice?: string;
}

const marks = [
  { sign: "✓", icon: "check", tone: "green" },
  { sign: "✗", icon: "close", tone: "red" },
] as const;

/** How something went. A leading "✓" or "✗" is drawn, and gives the line its colour. */
export const StatusLine = ({ text, advice }: Status) => {
  const mark = marks.find(({ sign }) => text.startsWith(sign));
  // Also there while empty: screen readers tell only what changes in a line that they know.
  return (
    <p className="status-line" role="status" data-tone={mark?.tone}>
      {mark && <ActionIcon kind={mark.icon} />}
      {text && <span>{mark ? text.slice(mark.sign.length).trimStart() : text}</span>}
      {advice && <strong>{advice}</strong>}
    </p>
  );
};
