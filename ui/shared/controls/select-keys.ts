import type { SelectOption } from "./select-options.ts";

/** The state of a select while its list is open; null stands for a closed one. */
export interface OpenList {
  /** The index of the option that Enter would choose. */
  readonly active: number;
  /** The letters typed in a row to find an option, and when the last came. */
  readonly typed?: { readonly text: string; readonly at: number };
}

export interface SelectContent {
  readonly options: readonly Pick<SelectOption, "text" | "disabled">[];
  /** The index of the current value's option, or -1. */
  readonly selected: number;
}

export type SelectKey = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "timeStamp">;

/** The list as it is after a key, or the option that the key chose. */
export type KeyOutcome = { readonly list: OpenList | null } | { readonly chosen: number };

const typingPauseMs = 700;

/** Opens on the current value, else on the first or last option. With nothing to choose it stays closed. */
export const openList = (content: SelectContent, from: "start" | "end" = "start"): OpenList | null => {
  const enabled = enabledIndexes(content);
  const active = enabled.includes(content.selected) ? content.selected : enabled.at(from === "end" ? -1 : 0);
  return active === undefined ? null : { active };
};

/** Undefined for a key that is the page's and not the select's. */
export const pressSelectKey = (
  list: OpenList | null,
  press: SelectKey,
  content: SelectContent,
): KeyOutcome | undefined => {
  const enabled = enabledIndexes(content);
  const moveTo = (active: number | undefined): KeyOutcome => ({
    list: active === undefined ? null : { ...list, active },
  });
  switch (press.key) {
    case "Escape":
      return list ? { list: null } : undefined;
    case "Enter":
    case " ":
      return list ? { chosen: list.active } : { list: openList(content) };
    case "ArrowDown":
      return list ? moveTo(enabled.find((index) => index > list.active) ?? enabled[0]) : { list: openList(content) };
    case "ArrowUp":
      return list
        ? moveTo(enabled.findLast((index) => index < list.active) ?? enabled.at(-1))
        : { list: openList(content, "end") };
    case "Home":
      return list ? moveTo(enabled[0]) : { list: openList(content) };
    case "End":
      return list ? moveTo(enabled.at(-1)) : { list: openList(content, "end") };
    default:
      return isCharacter(press) ? { list: typeAhead(list, press, content) } : undefined;
  }
};

const enabledIndexes = ({ options }: SelectContent): readonly number[] =>
  options.flatMap(({ disabled }, index) => (disabled ? [] : index));

const isCharacter = ({ key, ctrlKey, metaKey, altKey }: SelectKey): boolean =>
  key.length === 1 && !ctrlKey && !metaKey && !altKey;

/** The letter that opens the list finds its option, but is not kept for the next one. */
const typeAhead = (list: OpenList | null, { key, timeStamp }: SelectKey, content: SelectContent): OpenList | null => {
  const open = list ?? openList(content);
  if (!open) return null;
  const before = open.typed && timeStamp - open.typed.at < typingPauseMs ? open.typed.text : "";
  const text = before + key.toLowerCase();
  const found = content.options.findIndex((option) => !option.disabled && option.text.toLowerCase().startsWith(text));
  return { active: found < 0 ? open.active : found, ...(list && { typed: { text, at: timeStamp } }) };
};
