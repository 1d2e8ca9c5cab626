import {
  type KeyboardEvent,
  type RefObject,
  type SyntheticEvent,
  useEffect,
  useEffectEvent,
  useId,
  useState,
} from "react";
import { useShallow } from "zustand/react/shallow";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine, CodexReference } from "#engine/remote/commands/envelope.ts";
import { maxReferences } from "#engine/remote/commands/validate-requests.ts";
import { wait } from "#engine/shared/async.ts";
import { isComposing } from "#ui/shared/dismiss/dismiss-stack.ts";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore } from "#ui/store/app-store.ts";
import { draftText, setDraftText, useDraft } from "../draft/drafts.ts";
import type { FieldAttributes } from "../parts/message-field.tsx";
import { beginMention, pickReference } from "./pick-reference.ts";
import { ReferenceButton } from "./reference-button.tsx";
import { ReferenceChips } from "./reference-chips.tsx";
import { listReferences, type ReferenceCatalog, type ReferenceItem, type ReferenceKind } from "./reference-items.ts";
import { ReferenceList } from "./reference-list.tsx";
import { setPickedReferences, usePickedReferences, useReferenceScope } from "./reference-store.ts";
import {
  filterActiveReferences,
  findMentionQuery,
  formatReferenceToken,
  removeReferenceToken,
} from "./reference-text.ts";

export interface ReferencePickerOptions {
  readonly engine: AgentEngine;
  /** What this agent can be referred to. */
  readonly kinds: readonly ReferenceKind[];
  readonly loadCatalog: (query: string, signal?: AbortSignal) => Promise<ReferenceCatalog>;
  readonly field: RefObject<HTMLTextAreaElement | null>;
}

/** The list while it is open. */
interface OpenList {
  readonly scope: string;
  /** What is written behind the "@". */
  readonly query: string;
  readonly tab: ReferenceKind | "all";
  readonly active: number;
}

interface Loaded extends Pick<OpenList, "scope" | "query"> {
  readonly catalog: ReferenceCatalog;
}

/** Long enough for the next key to come. */
const typingPauseMs = 180;

/**
 * Lets a message refer to what its computer has. Typing "@", or the button, opens a list of it. Everything here belongs to
 * the draft that is shown.
 */
export const useReferencePicker = ({ engine, kinds, loadCatalog, field }: ReferencePickerOptions) => {
  const { t } = useLanguage();
  const listId = useId();
  const scope = useReferenceScope();
  const picked = usePickedReferences(scope);
  const selected = useDraft(useShallow((text: string) => filterActiveReferences(text, picked)));
  const [open, setOpen] = useState<OpenList | null>(null);
  const [loaded, setLoaded] = useState<Loaded | null>(null);
  const [isFull, setFull] = useState(false);
  const request = useScopedRequest(scope ?? "");

  const list = open?.scope === scope ? open : null;
  const catalog = list && loaded?.scope === scope && loaded.query === list.query ? loaded.catalog : null;
  const items = list ? listReferences(catalog?.items ?? [], { ...list, kinds }) : [];
  const active = Math.min(list?.active ?? 0, Math.max(0, items.length - 1));

  const openWith = (query: string): void => {
    if (scope !== null) setOpen({ scope, query, tab: "all", active: 0 });
  };
  const close = (): void => {
    setOpen(null);
    setFull(false);
  };
  useDismiss(list !== null, close);

  const query = list?.query ?? null;
  const load = useEffectEvent((wanted: string, wantedScope: string) => {
    void request.run(
      async (signal) => {
        await wait(typingPauseMs, signal);
        return await loadCatalog(wanted, signal);
      },
      (found) => setLoaded({ scope: wantedScope, query: wanted, catalog: found }),
    );
  });
  const stopLoading = useEffectEvent(() => request.drop());
  useEffect(() => {
    if (query === null || scope === null) return undefined;
    load(query, scope);
    return () => stopLoading();
  }, [query, scope]);

  /** Follows what is written, and where the caret goes. */
  const follow = ({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>): void => {
    const { value, selectionStart, selectionEnd } = currentTarget;
    if (scope === null || selectionStart !== selectionEnd) return;
    const mention = findMentionQuery(value, selectionStart);
    if (!mention) {
      if (open) close();
    } else if (mention.query !== query) {
      setOpen({ tab: "all", ...list, scope, query: mention.query, active: 0 });
    }
  };

  /** Where a draft is changed from outside its field, the caret goes along with it. */
  const write = (text: string, caret: number): void => {
    setDraftText(shownKey(), text);
    requestAnimationFrame(() => {
      field.current?.focus({ preventScroll: true });
      field.current?.setSelectionRange(caret, caret);
    });
  };
  const draft = (): { readonly text: string; readonly caret: number } => {
    const text = draftText(shownKey());
    return { text, caret: field.current?.selectionStart ?? text.length };
  };

  const pick = (item: ReferenceItem): void => {
    const { text, caret } = draft();
    const isOneTooMany = selected.length >= maxReferences;
    setFull(isOneTooMany);
    const next = isOneTooMany ? null : pickReference(text, caret, selected, item);
    if (!next || scope === null) return;
    setPickedReferences(scope, next.references);
    write(next.text, next.caret);
    close();
  };

  const begin = (): void => {
    const { text, caret } = draft();
    const mention = findMentionQuery(text, caret);
    const next = mention ? { text, caret } : beginMention(text, caret);
    openWith(mention?.query ?? "");
    write(next.text, next.caret);
  };

  const remove = (reference: CodexReference): void => {
    if (scope !== null)
      setPickedReferences(
        scope,
        picked.filter((other) => other !== reference),
      );
    setDraftText(shownKey(), removeReferenceToken(draftText(shownKey()), reference));
  };

  /** Whether it took the key. */
  const onKeyDown = (event: KeyboardEvent): boolean => {
    if (!list || isComposing(event.nativeEvent)) return false;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const picksByKey =
      (event.key === "Enter" || event.key === "Tab") && !event.shiftKey && !event.ctrlKey && !event.metaKey;
    const item = items[active];
    if (step) setOpen({ ...list, active: (active + step + items.length) % Math.max(1, items.length) });
    else if (picksByKey && item) pick(item);
    else return false;
    event.preventDefault();
    return true;
  };

  /** For a command named like a skill: the message refers to that skill instead. */
  const prepareSkill = async (name: string, rest: string): Promise<boolean> => {
    if (scope === null) return false;
    const key = shownKey();
    const text = draftText(key);
    const { items: found } = await loadCatalog(name);
    if (shownKey() !== key || draftText(key) !== text) return true;
    const isNamed = (word = ""): boolean => word.toLowerCase() === name;
    const skill = found.find((item) => item.kind === "skill" && (isNamed(item.name) || isNamed(item.description)));
    if (!skill) return false;
    const { kind, path } = skill;
    setPickedReferences(scope, [{ kind, name: skill.name, path }]);
    const next = `${formatReferenceToken(skill)} ${rest}`;
    write(next, next.length);
    close();
    return true;
  };

  const fieldAttributes: FieldAttributes = {
    onInput: follow,
    onSelect: follow,
    "aria-autocomplete": "list",
    "aria-expanded": list !== null,
    "aria-controls": list ? listId : undefined,
    "aria-activedescendant": items.length > 0 ? `${listId}-${active}` : undefined,
  };
  const refusal = isFull
    ? t(`每条消息最多引用 ${maxReferences} 项。`, `Reference up to ${maxReferences} items per message.`)
    : null;
  return {
    fieldAttributes,
    onKeyDown,
    prepareSkill,
    /** Before something else opens: what was begun with "@" goes with its list. */
    dismissAndClear: (): void => {
      if (list) setDraftText(shownKey(), "");
      close();
    },
    toolbar: (
      <ReferenceButton
        engine={engine}
        enabled={scope !== null}
        listId={list ? listId : undefined}
        onPress={list ? close : begin}
      />
    ),
    panel: (
      <>
        {list && (
          <ReferenceList
            id={listId}
            kinds={kinds}
            tab={list.tab}
            items={items}
            active={active}
            selected={selected}
            loading={request.busy}
            error={refusal ?? (request.error === null ? null : translateError(request.error))}
            warnings={catalog?.warnings ?? []}
            onTab={(tab) => setOpen({ ...list, tab, active: 0 })}
            onPick={pick}
          />
        )}
        <ReferenceChips references={selected} onRemove={remove} />
      </>
    ),
  };
};

const shownKey = (): string => currentDraftKey(appStore.getState());
