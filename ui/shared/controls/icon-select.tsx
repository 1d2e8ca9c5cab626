/*
 * Draws a select as a button with a list of its own, while a hidden native select holds the value
 * and fires the change event. The children are read into one flat array, and indexes into it stand
 * for the selected, the active and the chosen option. Clicks and keys on the trigger and the
 * pointer in the list all work on one state, in which null means closed. The parent owns the
 * value: a choice is only reported through `onChange`, and the trigger shows it once the parent
 * passes it back.
 */
import { type ChangeEventHandler, type KeyboardEvent, type ReactNode, useId, useRef, useState } from "react";
import { ActionIcon } from "../icons/action-icon.tsx";
import { focusUnlessTyping } from "../layout/focus-unless-typing.ts";
import { type OpenList, openList, pressSelectKey } from "./select-keys.ts";
import { SelectList } from "./select-list.tsx";
import { type SelectOption, selectOptionsFromChildren } from "./select-options.ts";
import "./icon-select.css";

export interface SelectProps {
  readonly value: string;
  readonly onChange: ChangeEventHandler<HTMLSelectElement>;
  /** `option` and `optgroup` elements. */
  readonly children: ReactNode;
  /** Shows an option's text otherwise than as it is. */
  readonly renderLabel?: (text: string) => ReactNode;
  readonly disabled?: boolean;
  readonly id?: string;
  readonly title?: string;
  readonly className?: string;
  readonly "aria-label"?: string;
  readonly "aria-labelledby"?: string;
  readonly "aria-describedby"?: string;
}

interface IconSelectProps extends SelectProps {
  readonly renderIcon: (value: string) => ReactNode;
}

export const PlainSelect = (props: SelectProps) => <IconSelect {...props} renderIcon={() => null} />;

export const ReasoningEffortSelect = (props: SelectProps) => (
  <IconSelect
    {...props}
    renderIcon={() => (
      <span className="icon-select-icon" data-tone={props.disabled ? "neutral" : "violet"}>
        <ActionIcon kind="brain" />
      </span>
    )}
  />
);

/** Used like a native select. Its options can hold drawings and badges, and its list stays clear of the soft keyboard. */
export const IconSelect = (props: IconSelectProps) => {
  // `disabled` stays in `attributes` and so reaches the button, as do the id, the title and the
  // labels.
  const { value, onChange, children, renderIcon, renderLabel, className = "", ...attributes } = props;
  // Also the stem of the option ids: the list names its rows with this id, a hyphen and the index,
  // and `aria-activedescendant` below has to be built the same way.
  const listId = useId();
  const nativeRef = useRef<HTMLSelectElement>(null);
  const triggerRef = useRef<HTMLButtonElement>(null);
  const [list, setList] = useState<OpenList | null>(null);
  // Setting state while rendering makes React render again at once. The state is dropped rather
  // than the list hidden, since a kept one would show again as soon as the select is enabled; the
  // test of `list` keeps this from looping.
  if (list && props.disabled) setList(null);

  const options = selectOptionsFromChildren(children);
  // The first match counts when options share a value. With -1 no row is marked, and the trigger
  // shows the value itself as its text.
  const selected = options.findIndex((option) => option.value === value);
  const close = (): void => setList(null);

  const choose = (index: number): void => {
    const option = options[index];
    // The list reports clicks on disabled rows too, so they are stopped here, and the list stays
    // open.
    if (!option || option.disabled) return;
    if (option.value !== value) changeNativeSelect(nativeRef.current, option.value);
    close();
    focusUnlessTyping(triggerRef.current);
  };

  const toggle = (): void => {
    // Safari gives a pressed button no focus, and the keys would go elsewhere.
    focusUnlessTyping(triggerRef.current);
    setList(list ? null : openList({ options, selected }));
  };

  const onKeyDown = (event: KeyboardEvent): void => {
    // Tab is no key of `pressSelectKey`, which returns undefined for it, so the list closes and
    // the browser still moves the focus on.
    if (event.key === "Tab") close();
    const outcome = pressSelectKey(list, event, { options, selected });
    if (!outcome) return;
    // Without this, Enter would also click the button, and `toggle` would undo what the key has
    // just done.
    event.preventDefault();
    // An Escape that closes the list must not also reach the key handlers of the elements around
    // it.
    event.stopPropagation();
    if ("chosen" in outcome) choose(outcome.chosen);
    else setList(outcome.list);
  };

  const renderOption = (option: Pick<SelectOption, "value" | "label" | "text">): ReactNode => (
    <>
      {renderIcon(option.value)}
      <span className="icon-select-label">{renderLabel ? renderLabel(option.text) : option.label}</span>
    </>
  );

  return (
    <>
      <select ref={nativeRef} value={value} onChange={onChange} hidden>
        {[...new Set(options.map((option) => option.value))].map((offered) => (
          <option key={offered} value={offered} />
        ))}
      </select>
      <button
        {...attributes}
        ref={triggerRef}
        type="button"
        role="combobox"
        className={`icon-select-trigger ${className}`.trim()}
        aria-haspopup="listbox"
        aria-expanded={list !== null}
        aria-controls={list ? listId : undefined}
        aria-activedescendant={list ? `${listId}-${list.active}` : undefined}
        onClick={toggle}
        onKeyDown={onKeyDown}
        onBlur={close}
      >
        {renderOption(options[selected] ?? { value, label: value, text: value })}
        <ActionIcon kind="chevron-down" />
      </button>
      {list && (
        <SelectList
          id={listId}
          aria-label={props["aria-label"]}
          aria-labelledby={props["aria-labelledby"]}
          triggerRef={triggerRef}
          options={options}
          selected={selected}
          active={list.active}
          renderOption={renderOption}
          onActivate={(active) => setList((open) => open && { ...open, active })}
          onChoose={choose}
          onClose={close}
        />
      )}
    </>
  );
};

/** The hidden select is there to give `onChange` the event of a real one. */
const changeNativeSelect = (select: HTMLSelectElement | null, value: string): void => {
  if (!select) return;
  // The value has to be set before the event goes out, because handlers read it from
  // `event.target`. Setting it from code fires no event of its own.
  select.value = value;
  // It must bubble, since React listens at the root of its tree and not on the select.
  select.dispatchEvent(new Event("change", { bubbles: true }));
};
