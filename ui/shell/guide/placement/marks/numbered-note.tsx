/*
 * Renders one note as a paragraph, with its number and label in bold before the line; remaining
 * attributes, such as `style` and `data-` ones, go onto the `<p>`.
 */
import type { ComponentProps } from "react";
import "./numbered-note.css";

interface NumberedNoteProps extends Omit<ComponentProps<"p">, "children"> {
  readonly number: number;
  readonly label: string;
  readonly line: string;
  readonly className: string;
}

/** Says what the control of that number is for. */
export const NumberedNote = ({ number, label, line, className, ...attributes }: NumberedNoteProps) => (
  <p className={`guide-note ${className}`} {...attributes}>
    <b>
      {number}. {label}
    </b>
    {line}
  </p>
);
