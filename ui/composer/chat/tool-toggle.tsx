/*
 * Draws a button with an icon that is either pressed or not; the caller holds that state and
 * passes it in as isOn.
 */
import type { ReactNode } from "react";
import { usePress } from "#ui/shared/gestures/use-press.ts";

interface ToolToggleProps {
  readonly name: string;
  /** Says more than the name, where there is more to say. */
  readonly title?: string | undefined;
  readonly isOn: boolean;
  readonly disabled?: boolean;
  readonly onToggle: () => void;
  /** The drawing. */
  readonly children: ReactNode;
}

/**
 * A title of undefined falls back to the name. What usePress returns is spread last, so it wins
 * over a prop of the same name above it.
 */
export const ToolToggle = ({ name, title = name, isOn, disabled, onToggle, children }: ToolToggleProps) => {
  const press = usePress(onToggle);
  return (
    <button
      type="button"
      className={isOn ? "composer-tool-button is-active" : "composer-tool-button"}
      data-tone="sky"
      aria-label={name}
      aria-pressed={isOn}
      title={title}
      disabled={disabled}
      {...press}
    >
      {children}
    </button>
  );
};
