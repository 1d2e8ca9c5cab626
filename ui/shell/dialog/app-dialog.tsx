import { useLayoutEffect, useRef, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useBackPress } from "#ui/shared/use-back-press.ts";
import type { AppDialogRequest } from "#ui/store/app-state.ts";
import { closeDialog, useAppStore } from "#ui/store/app-store.ts";
import { holdKeyboard } from "./hold-keyboard.ts";
import "./app-dialog.css";

/** Shows the confirmation or the prompt that stands in the store. */
export const AppDialog = () => {
  const request = useAppStore((state) => state.dialog);
  return request && <Question request={request} />;
};

const Question = ({ request }: { readonly request: AppDialogRequest }) => {
  const { t } = useLanguage();
  const [opener] = useState(document.activeElement);
  const box = useRef<HTMLDivElement>(null);
  const input = useRef<HTMLInputElement>(null);
  const cancelButton = useRef<HTMLButtonElement>(null);
  const confirmButton = useRef<HTMLButtonElement>(null);
  // Selecting the text and letting go outside the box also ends in a click on the layer.
  const pressedLayer = useRef(false);

  const confirm = (): void => closeDialog(input.current?.value ?? true);
  useBackPress(true, cancel);

  useLayoutEffect(() => {
    const field = input.current;
    // An Enter that was meant for something else must not delete anything.
    const home = field ?? cancelButton.current;
    if (!box.current || !home) return;
    if (field && request.kind === "prompt") field.value = request.defaultValue;
    const selecting = setTimeout(() => field?.select());
    const release = holdKeyboard(box.current, home, {
      onEscape: cancel,
      onEnter: () => closeDialog(isFocused(cancelButton) ? null : (field?.value ?? isFocused(confirmButton))),
    });
    return () => {
      clearTimeout(selecting);
      release();
    };
  }, [request]);

  // Stands after the effect above, which must have let go of the focus by then.
  useLayoutEffect(
    () => () => {
      if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    },
    [opener],
  );

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: for keys there is Escape
    <div
      className="app-dialog-layer"
      onPointerDown={({ target, currentTarget }) => {
        pressedLayer.current = target === currentTarget;
      }}
      onMouseDown={(event) => {
        // The focus stays in the box.
        if (event.target === event.currentTarget) event.preventDefault();
      }}
      onClickCapture={(event) => {
        // The second half of a double press on whatever asked. It must not answer, least of all with "OK".
        if (event.detail > 1) event.stopPropagation();
      }}
      onClick={({ target, currentTarget }) => {
        if (pressedLayer.current && target === currentTarget) cancel();
      }}
    >
      <div ref={box} className="app-dialog" role="dialog" aria-modal="true" aria-labelledby={titleId} tabIndex={-1}>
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
          <button ref={confirmButton} type="button" className="button button-ink" onClick={confirm}>
            {(request.kind === "confirm" && request.confirmLabel) || t("确定", "OK")}
          </button>
        </div>
      </div>
    </div>
  );
};

const titleId = "app-dialog-title";

const cancel = (): void => closeDialog(null);

const isFocused = ({ current }: { readonly current: Element | null }): boolean => current === document.activeElement;
