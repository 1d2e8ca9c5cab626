/*
 * Draws the one question that the store holds and sends its answer back there. A request in the
 * store brings up the modal; Enter, the buttons and closing all end in closeDialog, with null for
 * a cancel, the text of a prompt, or a boolean for a confirmation. Whether the input exists tells
 * the two kinds apart when answering. The text lives in the input and not in React state, so it is
 * written when a request arrives and read when it is answered.
 */
import { useLayoutEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { Modal } from "#ui/shared/dialog/modal.tsx";
import type { AppDialogRequest } from "#ui/store/app-state.ts";
import { closeDialog, useAppStore } from "#ui/store/app-store.ts";
import "./app-dialog.css";

/** Shows the confirmation or the prompt that stands in the store. */
export const AppDialog = () => {
  const request = useAppStore((state) => state.dialog);
  return request && <Question request={request} />;
};

const Question = ({ request }: { readonly request: AppDialogRequest }) => {
  const { t } = useLanguage();
  const input = useRef<HTMLInputElement>(null);
  const cancelButton = useRef<HTMLButtonElement>(null);
  const confirmButton = useRef<HTMLButtonElement>(null);

  // Runs for each new request, because a question that replaces another can keep the same
  // elements, and with them the old text and focus.
  useLayoutEffect(() => {
    const field = input.current;
    // An Enter that was meant for something else must not delete anything.
    (field ?? cancelButton.current)?.focus({ preventScroll: true });
    if (!field || request.kind !== "prompt") return undefined;
    field.value = request.defaultValue;
    // Selects the text only after the current work is done. The cleanup drops this when the
    // request changes or the dialog goes first.
    const selecting = setTimeout(() => field.select());
    return () => clearTimeout(selecting);
  }, [request]);

  // The focus decides: on Cancel, Enter cancels. Elsewhere a prompt gives its text, even "", since
  // ?? passes over only null and undefined. A confirmation gives true only while its confirming
  // button has the focus.
  const answerEnter = (): void => {
    if (isFocused(cancelButton)) cancel();
    else closeDialog(input.current?.value ?? isFocused(confirmButton));
  };

  return (
    <Modal
      className="app-dialog"
      level="question"
      aria-labelledby={titleId}
      initialFocus=".app-dialog-input, .app-dialog-actions > :first-child"
      onEnter={answerEnter}
      onClose={cancel}
    >
      <h2 id={titleId}>{request.title}</h2>
      {request.kind === "prompt" && (
        <input
          ref={input}
          className="text-field app-dialog-input"
          aria-labelledby={titleId}
          autoComplete="off"
          enterKeyHint="done"
        />
      )}
      <div className="app-dialog-actions">
        <button ref={cancelButton} type="button" className="button" onClick={cancel}>
          {t("取消", "Cancel")}
        </button>
        <button
          ref={confirmButton}
          type="button"
          className="button button-ink"
          onClick={() => closeDialog(input.current?.value ?? true)}
        >
          {(request.kind === "confirm" && request.confirmLabel) || t("确定", "OK")}
        </button>
      </div>
    </Modal>
  );
};

const titleId = "app-dialog-title";

const cancel = (): void => closeDialog(null);

const isFocused = ({ current }: { readonly current: Element | null }): boolean => current === document.activeElement;
