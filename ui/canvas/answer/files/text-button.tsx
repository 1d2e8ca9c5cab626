import type { ComponentProps, KeyboardEvent, MouseEvent } from "react";

interface TextButtonProps extends ComponentProps<"span"> {
  readonly busy: boolean;
  readonly onPress: () => void;
}

/** A button among the words of a sentence. A real one could not break at the end of a line, as a long name must. */
export const TextButton = ({ busy, onPress, className = "text-button", ...attributes }: TextButtonProps) => {
  const press = (event: MouseEvent | KeyboardEvent): void => {
    event.preventDefault();
    onPress();
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: see above
    <span
      {...attributes}
      className={className}
      role="button"
      tabIndex={0}
      aria-busy={busy}
      onClick={press}
      onKeyDown={(event) => ["Enter", " "].includes(event.key) && press(event)}
    />
  );
};
