import "./note.css";

interface NoteProps {
  /** An alert is what must change before a message can leave. */
  readonly role?: "status" | "alert" | undefined;
  readonly children: string;
}

/** One thing to know about the next message. */
export const Note = ({ role, children }: NoteProps) => (
  <p className="composer-note" data-tone={role === "alert" ? "amber" : undefined} role={role}>
    {children}
  </p>
);
