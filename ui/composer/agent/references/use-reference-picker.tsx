/*
 * Joins the message field, the list, the chips and the store of picks into one picker for the
 * draft that is shown. Field events are searched for a mention, which opens, narrows or closes the
 * list; a pick then writes a token into the draft and stores the reference beside it. The text
 * decides what counts: a stored pick whose token was deleted is no longer selected. The caller has
 * to spread the field attributes, pass on key presses, and place the toolbar button and the panel.
 */
import { type KeyboardEvent, type RefObject, type SyntheticEvent, useId, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine, CodexReference } from "#engine/remote/commands/envelope.ts";
import { maxReferences } from "#engine/remote/commands/validate-requests.ts";
import { isComposing } from "#ui/shared/dismiss/dismiss-stack.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore } from "#ui/store/app-store.ts";
import { draftText, setDraftText, useDraft } from "../../draft/drafts.ts";
import type { FieldAttributes } from "../../parts/message-field.tsx";
import { beginMention, pickReference } from "./pick-reference.ts";
import { ReferenceButton } from "./reference-button.tsx";
import { ReferenceChips } from "./reference-chips.tsx";
import type { ReferenceItem } from "./reference-items.ts";
import { ReferenceList } from "./reference-list.tsx";
import { setPickedReferences, usePickedReferences, useReferenceScope } from "./reference-store.ts";
import {
  filterActiveReferences,
  findMentionQuery,
  formatReferenceToken,
  removeReferenceToken,
} from "./reference-text.ts";
import { type ReferenceSource, useReferenceList } from "./use-reference-list.ts";

/**
 * The field is needed for its caret and focus; the text itself is read from and written to the
 * draft.
 */
export interface ReferencePickerOptions extends ReferenceSource {
  readonly engine: AgentEngine;
  readonly field: RefObject<HTMLTextAreaElement | null>;
}

/**
 * Lets the draft that is shown refer to what its computer has. Typing "@", or the button, opens a list of it. What a
 * message takes along, `referencesIn` tells.
 */
export const useReferencePicker = ({ engine, field, ...source }: ReferencePickerOptions) => {
  const { t } = useLanguage();
  const listId = useId();
  const scope = useReferenceScope();
  const picked = usePickedReferences(scope);
  // The filter makes a new array on each run. The shallow comparison keeps the old one while its
  // members are the same, so typing does not render anew for that alone.
  const selected = useDraft(useShallow((text: string) => filterActiveReferences(text, picked)));
  const list = useReferenceList(scope, source);
  const [isFull, setFull] = useState(false);

  // Read at the moment of use and not from the render. Without a mounted field the caret counts as
  // standing at the end.
  const draft = () => {
    const text = draftText(shownKey());
    return { text, caret: field.current?.selectionStart ?? text.length };
  };
  /** A draft that is changed from outside its field takes the caret along. */
  const write = ({ text, caret }: ReturnType<typeof draft>): void => {
    setDraftText(shownKey(), text);
    // Waits for the next frame so that the field holds the new text first. In the old, shorter
    // text the caret would be held back at its end.
    requestAnimationFrame(() => {
      field.current?.focus({ preventScroll: true });
      field.current?.setSelectionRange(caret, caret);
    });
  };

  /** Follows what is written, and where the caret goes. */
  const follow = ({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>): void => {
    const { value, selectionStart, selectionEnd } = currentTarget;
    // With a stretch of text selected there is no single caret to judge by, so the list stays as
    // it is.
    if (selectionStart !== selectionEnd) return;
    const mention = findMentionQuery(value, selectionStart);
    if (mention) list.search(mention.query);
    else if (list.isOpen) list.close();
  };

  // Within a mention the button just opens the list for that word. Elsewhere a new "@" is written,
  // whose query is the empty string.
  const begin = (): void => {
    const { text, caret } = draft();
    const mention = findMentionQuery(text, caret);
    list.search(mention?.query ?? "");
    write(mention ? { text, caret } : beginMention(text, caret));
  };

  const pick = (item: ReferenceItem): void => {
    const { text, caret } = draft();
    // Counts picks whose tokens still stand, so deleting a token by hand makes room for another.
    const isOneTooMany = selected.length >= maxReferences;
    setFull(isOneTooMany);
    const next = isOneTooMany ? null : pickReference(text, caret, selected, item);
    if (!next || scope === null) return;
    // `selected` was handed to `pickReference`, not `picked`, so picks whose tokens are gone are
    // not carried on into the store.
    setPickedReferences(scope, next.references);
    write(next);
    list.close();
  };

  // Takes out the stored pick and its tokens wherever they stand in the text. Comparing by
  // identity works because `selected` is a filtered view of `picked` and holds the same objects.
  const remove = (reference: CodexReference): void => {
    if (scope === null) return;
    setPickedReferences(
      scope,
      picked.filter((other) => other !== reference),
    );
    setDraftText(shownKey(), removeReferenceToken(draftText(shownKey()), reference));
  };

  /** Whether it took the key. */
  const onKeyDown = (event: KeyboardEvent): boolean => {
    // While an input method composes a word, Enter and the arrows belong to it.
    if (!list.isOpen || isComposing(event.nativeEvent)) return false;
    const item = list.items[list.active];
    // With a modifier, Enter and Tab keep their usual meaning in the field. They are also left
    // alone when there is no item to pick.
    const hasModifier = event.shiftKey || event.ctrlKey || event.metaKey;
    if (event.key === "ArrowDown") list.step(1);
    else if (event.key === "ArrowUp") list.step(-1);
    else if ((event.key === "Enter" || event.key === "Tab") && !hasModifier && item) pick(item);
    else return false;
    // Otherwise the arrow would move the caret as well, and Tab would leave the field.
    event.preventDefault();
    return true;
  };

  /** For a command named like a skill: the message then refers to that skill. Tells whether there is one. */
  const prepareSkill = async (name: string, rest: string): Promise<boolean> => {
    if (scope === null) return false;
    // Remembered across the wait. If the user has switched drafts or typed on meanwhile, nothing
    // is written, so the newer text is not replaced.
    const key = shownKey();
    const before = draftText(key);
    const { items } = await source.loadCatalog(name);
    if (shownKey() !== key || draftText(key) !== before) return true;
    // Just the item's word is lowered, so `name` has to come in lower case. A skill may match by
    // its whole description too.
    const isNamed = (word = ""): boolean => word.toLowerCase() === name;
    const skill = items.find((item) => item.kind === "skill" && (isNamed(item.name) || isNamed(item.description)));
    if (!skill) return false;
    // Replaces earlier picks, as the text with their tokens is replaced too. The description is
    // left out, since a reference consists of kind, name and path.
    setPickedReferences(scope, [{ kind: skill.kind, name: skill.name, path: skill.path }]);
    const text = `${formatReferenceToken(skill)} ${rest}`;
    write({ text, caret: text.length });
    list.close();
    return true;
  };

  // Input and selection events share one handler, so moving the caret out of a mention closes the
  // list just as typing does. The active descendant must match the ids that `ReferenceList` gives
  // its options.
  const fieldAttributes: FieldAttributes = {
    onInput: follow,
    onSelect: follow,
    "aria-autocomplete": "list",
    "aria-controls": list.isOpen ? listId : undefined,
    "aria-activedescendant": list.items.length > 0 ? `${listId}-${list.active}` : undefined,
  };
  // `isFull` stays set after a refused pick, so the count is checked again: once a chip is
  // removed, the notice goes by itself. It takes precedence over a loading error.
  const refusal =
    isFull && selected.length >= maxReferences
      ? t(`每条消息最多引用 ${maxReferences} 项。`, `Reference up to ${maxReferences} items per message.`)
      : null;

  return {
    fieldAttributes,
    onKeyDown,
    prepareSkill,
    close: list.close,
    toolbar: (
      <ReferenceButton
        engine={engine}
        enabled={scope !== null}
        listId={list.isOpen ? listId : undefined}
        onPress={list.isOpen ? list.close : begin}
      />
    ),
    panel: (
      <>
        {list.isOpen && (
          <ReferenceList
            {...list}
            id={listId}
            kinds={source.kinds}
            selected={selected}
            error={refusal ?? (list.error === null ? null : translateError(list.error))}
            onTab={list.showTab}
            onPick={pick}
          />
        )}
        <ReferenceChips references={selected} onRemove={remove} />
      </>
    ),
  };
};

/**
 * Asks the store directly, so handlers that run later, or after a wait, get the draft shown by
 * then.
 */
const shownKey = (): string => currentDraftKey(appStore.getState());
