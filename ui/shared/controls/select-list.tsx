import { Fragment, type ReactNode, type RefObject, type SyntheticEvent, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { useDismiss } from "../dismiss/use-dismiss.ts";
import { useOutsidePress } from "../dismiss/use-outside-press.ts";
import { afterTwoFrames } from "../frame-delay.ts";
import { ActionIcon } from "../icons/action-icon.tsx";
import { safeAreaInset, subscribeToViewport, visibleArea } from "../viewport.ts";
import type { SelectOption } from "./select-options.ts";
import { heightWithCutRow, type ListSurroundings, listWidth, placeList } from "./select-placement.ts";

interface SelectListProps {
  readonly id: string;
  readonly "aria-label": string | undefined;
  readonly "aria-labelledby": string | undefined;
  readonly triggerRef: RefObject<HTMLElement | null>;
  readonly options: readonly SelectOption[];
  readonly selected: number;
  readonly active: number;
  readonly renderOption: (option: SelectOption) => ReactNode;
  readonly onActivate: (index: number) => void;
  readonly onChoose: (index: number) => void;
  readonly onClose: () => void;
}

/** The open list of a select. It never takes the focus: the keys stay with the trigger, or a soft keyboard with its field. */
export const SelectList = (props: SelectListProps) => {
  const { id, triggerRef, options, selected, active, renderOption, onActivate, onChoose, onClose } = props;
  const listRef = useRef<HTMLDivElement>(null);
  const pointedAt = useRef<number | null>(null);
  useOutsidePress([triggerRef, listRef], onClose);
  useDismiss(true, onClose);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the number of options changes the height
  useLayoutEffect(() => {
    const [list, trigger] = [listRef.current, triggerRef.current];
    return list && trigger ? keepAtTrigger(list, trigger) : undefined;
  }, [triggerRef, options.length]);

  useLayoutEffect(() => {
    // Scrolling to the option under the pointer would bring the next one under it, and so on to the end.
    if (listRef.current && active !== pointedAt.current) revealActiveOption(listRef.current);
    pointedAt.current = null;
  }, [active]);

  const pointAt = (index: number): void => {
    if (index === active || options[index]?.disabled) return;
    pointedAt.current = index;
    onActivate(index);
  };

  return createPortal(
    <div
      ref={listRef}
      id={id}
      role="listbox"
      className="icon-select-options"
      aria-label={props["aria-label"]}
      aria-labelledby={props["aria-labelledby"]}
      tabIndex={-1}
      onPointerDown={keepFocus}
      onMouseDown={keepFocus}
    >
      {options.map((option, index) => (
        <Fragment key={`${option.group}/${option.value}`}>
          {option.group && option.group !== options[index - 1]?.group && (
            <div className="icon-select-group" role="presentation">
              {option.group}
            </div>
          )}
          {/* biome-ignore lint/a11y/useFocusableInteractive lint/a11y/useKeyWithClickEvents: the trigger has the focus and the keys */}
          <div
            id={`${id}-${index}`}
            role="option"
            className="icon-select-option"
            aria-selected={index === selected}
            aria-disabled={option.disabled}
            data-active={index === active}
            onPointerMove={() => pointAt(index)}
            onClick={() => onChoose(index)}
          >
            {renderOption(option)}
            {index === selected && <ActionIcon kind="check" />}
          </div>
        </Fragment>
      ))}
    </div>,
    document.body,
  );
};

const keepFocus = (event: SyntheticEvent): void => event.preventDefault();

/** Places the list now and whenever its trigger may have moved, until the returned function is called. */
const keepAtTrigger = (list: HTMLElement, trigger: HTMLElement): (() => void) => {
  const opensAt = optionsOf(list).findIndex(isActive);
  const place = (): void => moveToTrigger(list, trigger, opensAt);
  const onScroll = ({ target }: Event): void => {
    if (target !== list) place();
  };
  let stopWaiting = (): void => undefined;
  const stopWatching = subscribeToViewport(() => {
    place();
    // The trigger may itself give way to the soft keyboard, and do so after this.
    stopWaiting();
    stopWaiting = afterTwoFrames(place);
  });
  window.addEventListener("scroll", onScroll, true);
  place();
  return () => {
    stopWaiting();
    stopWatching();
    window.removeEventListener("scroll", onScroll, true);
  };
};

const optionsOf = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>('[role="option"]')];

const isActive = (option: HTMLElement): boolean => option.dataset.active === "true";

const moveToTrigger = (list: HTMLElement, trigger: HTMLElement, opensAt: number): void => {
  const around: ListSurroundings = {
    trigger: trigger.getBoundingClientRect(),
    view: visibleArea(),
    windowHeight: window.innerHeight,
    safeTop: safeAreaInset("top"),
    safeBottom: safeAreaInset("bottom"),
  };
  list.style.width = `${listWidth(around)}px`;
  const room = placeList(around, list.scrollHeight);
  const height =
    list.scrollHeight > room.height ? heightWithCutRow(room.height, optionsOf(list), opensAt) : room.height;
  const isAbove = room.top < around.trigger.top;
  list.style.left = `${room.left}px`;
  list.style.top = `${isAbove ? room.top + room.height - height : room.top}px`;
  list.style.maxHeight = `${height}px`;
  list.style.visibility = height > 0 ? "" : "hidden";
};

/**
 * Scrolls so far that half of the next row looks in, and the list alone, where `scrollIntoView` would move the page behind a
 * soft keyboard as well.
 */
const revealActiveOption = (list: HTMLElement): void => {
  const option = optionsOf(list).find(isActive);
  if (!option) return;
  const before = option.previousElementSibling;
  const head = before instanceof HTMLElement && before.matches(".icon-select-group") ? before : option;
  const halfRow = option.offsetHeight / 2;
  const least = option.offsetTop + option.offsetHeight + halfRow - list.clientHeight;
  list.scrollTop = Math.max(least, Math.min(list.scrollTop, head.offsetTop - halfRow));
};
