import { memo } from "react";
import { formulaMarkup } from "./formula-markup.ts";

interface FormulaProps {
  readonly tex: string;
  /** On a line of its own. */
  readonly display: boolean;
}

/** From this length on, a formula in a line may be wider than a phone and have no place to break at. */
const longInlineLength = 80;

/** What cannot be typeset is shown as it was written. */
export const Formula = memo(({ tex, display }: FormulaProps) => {
  const markup = formulaMarkup(tex, display);
  if (markup === null) return display ? <code className="formula-source">{tex}</code> : `$${tex}$`;
  const scrolls = display || tex.length > longInlineLength;
  return (
    <span
      className={display ? "formula-display" : scrolls ? "formula-long" : undefined}
      tabIndex={scrolls ? 0 : undefined}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: the library escapes all text and is told to trust no command
      dangerouslySetInnerHTML={{ __html: markup }}
    />
  );
});
