/*
 * Renders a fieldset of buttons of which the one matching `value` is shown as pressed. The choice
 * itself is held by the caller, who learns of a click through `onChange` and must pass the new
 * value back.
 */
import type { MouseEvent } from "react";
import { focusUnlessTyping } from "#ui/shared/layout/focus-unless-typing.ts";
import { keepFieldFocused } from "../keyboard/keep-keyboard-open.ts";

interface SegmentedSwitchProps<Value> {
  readonly label: string;
  readonly title?: string | undefined;
  readonly options: readonly SwitchOption<Value>[];
  readonly value: Value;
  /**
   * Set on the fieldset, which disables all the buttons in it.
   */
  readonly disabled: boolean;
  readonly onChange: (value: Value) => void;
}

interface SwitchOption<Value> {
  /**
   * Also the React key, so no two options may share a value.
   */
  readonly value: Value;
  readonly name: string;
  /** Disables this option alone. */
  readonly disabledReason?: string | undefined;
}

/** A choice between a few words that are all in sight. It leaves a soft keyboard as it is. */
export const SegmentedSwitch = <Value extends string>(props: SegmentedSwitchProps<Value>) => {
  const { label, title, options, value: chosen, disabled, onChange } = props;
  return (
    <fieldset className="segmented" aria-label={label} title={title} disabled={disabled}>
      {options.map(({ value, name, disabledReason }) => (
        <button
          key={value}
          type="button"
          aria-pressed={value === chosen}
          disabled={disabledReason !== undefined}
          title={disabledReason}
          onMouseDown={keepFieldFocused}
          onClick={({ currentTarget }: MouseEvent<HTMLButtonElement>) => {
            focusUnlessTyping(currentTarget);
            // Also called for the option that is already chosen, so the caller must bear a
            // repeated value.
            onChange(value);
          }}
        >
          {name}
        </button>
      ))}
    </fieldset>
  );
};
