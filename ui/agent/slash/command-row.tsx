/*
 * Renders one slash command as a row whose details can be unfolded. Given an option, the row's
 * text is a pickable button; without one it is a plain paragraph, while the chevron button beside
 * it stays the same. The row holds no state of its own: the caller owns the expanded flag and
 * changes it through the toggle callback. After unfolding, the new details are scrolled into view.
 */
import { type ReactNode, useId, useLayoutEffect, useRef } from "react";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { DescribedCommand } from "./slash-command.ts";

interface CommandRowProps {
  readonly command: DescribedCommand;
  readonly expanded: boolean;
  readonly onToggle: () => void;
  /** Where commands can be picked. */
  readonly option?: { readonly id: string; readonly selected: boolean; readonly onPick: () => void };
  /** What unfolds. */
  readonly children: ReactNode;
}

/** A command, the same in the menu and in the help. */
export const CommandRow = ({ command, expanded, onToggle, option, children }: CommandRowProps) => {
  // Gives each row its own id, so that the chevron's aria-controls points at the details of this
  // row and not at those of another.
  const detailsId = useId();
  // Null while the row is folded, since the details element exists only when expanded is true.
  const details = useRef<HTMLDivElement>(null);
  // A layout effect runs once the details are in the DOM but before the browser paints, so the
  // list does not visibly jump. It also runs on mount, which covers a row that starts unfolded.
  useLayoutEffect(() => {
    // With "nearest" the list scrolls no further than needed, and not at all when the details
    // already fit in view.
    if (expanded) details.current?.scrollIntoView({ block: "nearest" });
  }, [expanded]);
  const { name, description } = command;
  // Shared by both forms of the row. The description stands in only for a null or undefined
  // summary; an empty summary would be shown as it is.
  const text = (
    <>
      <code>/{name}</code>
      <small className="one-line">{command.summary ?? description}</small>
    </>
  );
  // The pick button and the chevron are siblings, so unfolding a command does not pick it. The
  // pick button is out of the Tab order through its tabIndex of -1, while the chevron can still be
  // reached. aria-controls is set only while the details exist, as it would otherwise name a
  // missing element.
  return (
    <div className="command-row">
      {option ? (
        <button
          type="button"
          id={option.id}
          role="option"
          className="pick-row"
          tabIndex={-1}
          aria-selected={option.selected}
          onClick={option.onPick}
        >
          {text}
        </button>
      ) : (
        <p className="pick-row">{text}</p>
      )}
      <button
        type="button"
        className="icon-button"
        aria-label={`${expanded ? "collapse" : "expand"} /${name}`}
        aria-expanded={expanded}
        aria-controls={expanded ? detailsId : undefined}
        onClick={onToggle}
      >
        <ActionIcon kind="chevron-down" />
      </button>
      {expanded && (
        <div ref={details} id={detailsId} className="command-details">
          {children}
        </div>
      )}
    </div>
  );
};
