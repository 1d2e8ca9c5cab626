import type { MouseEvent } from "react";
import { createStore, useStore } from "zustand";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";

/** What the button shows, and what it does. */
export interface SideChatControl {
  readonly isExpanded: boolean;
  readonly isOpening: boolean;
  /** Why none could be opened. As thrown. */
  readonly failure: string | null;
  readonly press: (click: MouseEvent) => void;
}

/** Null where there is nobody to talk to. Written by `SideChatPanel` alone. */
export const sideChatControl = createStore<{ readonly control: SideChatControl | null }>(() => ({ control: null }));

/** Opens a conversation with the selected card's agent beside its task. It may come and go while that goes on. */
export const SideChatButton = () => {
  const { t } = useLanguage();
  const control = useStore(sideChatControl, (state) => state.control);
  const disabled = useKeptDisabled(control?.isOpening ?? false);
  if (!control) return null;
  const { isExpanded, failure, press } = control;
  return (
    <>
      <button
        type="button"
        className={isExpanded ? "composer-tool-button agent-toggle is-active" : "composer-tool-button agent-toggle"}
        aria-expanded={isExpanded}
        {...disabled}
        onClick={press}
      >
        <ActionIcon kind="side-chat" />
        <span>{t("临时旁聊", "Side chat")}</span>
      </button>
      {failure !== null && <NoticeLine tone="red">{translateError(failure)}</NoticeLine>}
    </>
  );
};
