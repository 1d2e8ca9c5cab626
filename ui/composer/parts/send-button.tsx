/*
 * Renders the one button that sends the draft, stops the running answer or carries out a mode's
 * own action. Each render builds the send and stop actions from the stores and picks one, and the
 * label, look and press handling follow from that pick. Whether the draft can go out is worked out
 * from a separate subscription to the app, the draft and the mode's own stores.
 */
import { type MouseEvent, type PointerEvent, useCallback, useSyncExternalStore } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { useMeantPress } from "#ui/shared/gestures/use-meant-press.ts";
import { usePress } from "#ui/shared/gestures/use-press.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { SendIcon } from "#ui/shared/icons/composer-icons.tsx";
import { currentDraftKey, placeOfDraft } from "#ui/store/account/attachment-drafts.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { isSelectedStopping, isSelectedStreaming, lacksBranchPoint } from "../draft/canvas-facts.ts";
import { type ComposerMode, hasContent } from "../draft/composer-mode.ts";
import { draftStore, useIsBusy, useIsSending } from "../draft/draft-store.ts";
import { draftAt } from "../draft/drafts.ts";
import { stopCurrentTurn } from "../draft/submit-draft.ts";
import "./send-button.css";

/** What a press of the send button does. */
export interface SendButtonAction {
  readonly label: string;
  readonly disabled: boolean;
  readonly act: () => unknown;
}

/** A mode's own words for what the button does. */
export interface SendButtonLabels {
  readonly stop?: string;
  /** While a stop is on its way. */
  readonly stopping?: string;
  /** While a message is. */
  readonly sending?: string;
}

interface SendButtonProps {
  readonly mode: ComposerMode;
  /** Another mode may have been chosen whose code is not here yet. Then nothing goes out in this one. */
  readonly isChosen: boolean;
  /** Takes the place of sending and stopping, such as running a command or queuing the text for the next turn. */
  readonly action?: SendButtonAction | undefined;
  readonly labels?: SendButtonLabels | undefined;
  readonly onMessageSent: ((sent: SendResult) => void) | undefined;
}

/** Sends the draft; while the selected card is being answered, stops that. */
export const SendButton = (props: SendButtonProps) => {
  const { mode, isChosen, action: modeAction, labels = {}, onMessageSent } = props;
  const { t } = useLanguage();
  const isSendable = useIsSendable(mode);
  const isStreaming = useAppStore(isSelectedStreaming);
  const isStopping = useAppStore(isSelectedStopping);
  const isSending = useIsSending();
  const isBusy = useIsBusy();
  const hasNoPlace = useAppStore(lacksBranchPoint);

  const send: SendButtonAction = {
    label: (isSending && labels.sending) || t("发送", "Send"),
    disabled: !isChosen || !isSendable || isBusy || hasNoPlace,
    // A falsy result means that nothing was sent, and then the callback is not called.
    act: async () => {
      const sent = await mode.submit();
      if (sent) onMessageSent?.(sent);
    },
  };
  // Disabled once a stop is under way, so it is not asked for twice.
  const stop: SendButtonAction = {
    label: isStopping
      ? (labels.stopping ?? t("正在停止，等待电脑确认", "Stopping, waiting for the computer"))
      : (labels.stop ?? t("停止生成", "Stop generating")),
    disabled: isStopping,
    act: stopCurrentTurn,
  };
  // The mode's action comes first, even while an answer is streaming. Stopping comes next and
  // stays until the stop is through; sending is what remains.
  const action = modeAction ?? (isStreaming || isStopping ? stop : send);
  // Compares identity, which works because `stop` and `action` come from the same render.
  const isStop = action === stop;
  const disabled = useKeptDisabled(action.disabled);
  const place = useAppStore(placeOfDraft);
  // All other actions carry out what is written.
  const isMeant = useMeantPress(isStop ? `stop ${place}` : "carry out");
  const act = (event: MouseEvent): void => {
    // Asks the action itself whether it is disabled, and does not rely on the element to hold
    // presses back.
    if (!action.disabled && isMeant(event)) void action.act();
  };
  const press = usePress(act);
  // Stands after the spread of `press` and so replaces its handler, which is why it has to call
  // that one first.
  const onPointerDown = (event: PointerEvent<HTMLButtonElement>): void => {
    press.onPointerDown(event);
    // With a mouse, stopping acts as the main button goes down, without waiting for its release.
    // Touch and pen go through `press`.
    if (isStop && isStreaming && event.pointerType === "mouse" && event.button === 0) act(event);
  };

  const sendSign = isBusy ? <span aria-hidden="true">…</span> : <SendIcon />;
  return (
    <button
      type="button"
      className={isStop ? "composer-send is-stopping" : "composer-send"}
      aria-label={action.label}
      title={action.label}
      aria-busy={isStopping || undefined}
      data-onboarding-send={action === send && !send.disabled ? "" : undefined}
      {...disabled}
      {...press}
      onPointerDown={onPointerDown}
      onMouseDown={keepFocusInField}
    >
      {isStop ? <ActionIcon kind="stop" /> : sendSign}
    </button>
  );
};

/**
 * A mode must list in `stores` whatever `canSend` reads beyond the app and draft stores, or the
 * answer goes stale. The list should keep its identity between renders, since a new one subscribes
 * afresh.
 */
const useIsSendable = ({ canSend, stores }: ComposerMode): boolean => {
  const subscribe = useCallback(
    (onChange: () => void) => {
      const unsubscribes = [appStore, draftStore, ...stores].map((store) => store.subscribe(onChange));
      return () => {
        for (const unsubscribe of unsubscribes) unsubscribe();
      };
    },
    [stores],
  );
  // The snapshot is a boolean, so typing renders the button again only when the answer flips: with
  // a limit of five letters, at the first letter and at the sixth.
  return useSyncExternalStore(subscribe, () => {
    const draft = draftAt(currentDraftKey(appStore.getState()));
    // `canSend` is asked only about a draft that has content.
    return hasContent(draft) && canSend(draft);
  });
};

/**
 * Preventing the default of a mouse press keeps the focus where it is, so the button does not take
 * it from the field.
 */
const keepFocusInField = (event: MouseEvent): void => event.preventDefault();
