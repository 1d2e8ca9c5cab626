/*
 * Renders the board's undo button and, while it is mounted, listens on the window for the same
 * command from the keyboard. Click and shortcut both end in `undoCanvasAction`. The button follows
 * the stores through hooks, whereas the key handler reads them at the moment of the press, so one
 * listener, registered once, never works with a stale canvas id.
 */
import { useEffect } from "react";
import { useStore } from "zustand";
import { useLanguage } from "#engine/language/use-language.ts";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { canvasUndoStore, latestUndoEntry } from "#ui/store/editing/canvas-undo.ts";
import { undoCanvasAction } from "#ui/store/editing/undo-canvas-action.ts";

type KeyPress = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey" | "isComposing">;

/** Takes back the last move, resize or deletion. While it is on screen it also serves the shortcut. */
export const UndoButton = () => {
  const { t } = useLanguage();
  const canvasId = useAppStore((state) => state.currentCanvasId);
  // The selector yields a boolean, so the button renders again when undoing becomes possible or
  // impossible, not for each new entry in the history.
  const canUndo = useStore(canvasUndoStore, (history) => latestUndoEntry(history, canvasId) !== undefined);

  const disabled = useKeptDisabled(!canUndo);
  useEffect(() => {
    window.addEventListener("keydown", undoOnShortcut);
    return () => window.removeEventListener("keydown", undoOnShortcut);
  }, []);

  return (
    <button
      type="button"
      className="button"
      aria-label={t("撤销画布操作", "Undo canvas action")}
      title={t("撤销（Ctrl+Z / ⌘Z）", "Undo (Ctrl+Z / ⌘Z)")}
      {...disabled}
      onClick={() => void undoCanvasAction()}
    >
      <ActionIcon kind="undo" />
      <span>{t("撤销", "Undo")}</span>
    </button>
  );
};

const undoOnShortcut = (event: KeyboardEvent): void => {
  const { dialog, currentCanvasId } = appStore.getState();
  if (event.defaultPrevented || dialog || !isUndoShortcut(event, isInTextField(event.target))) return;
  // With nothing to take back on this canvas the event stays untouched, and the browser may still
  // act on the keys.
  if (!latestUndoEntry(canvasUndoStore.getState(), currentCanvasId)) return;
  event.preventDefault();
  void undoCanvasAction();
};

/** In a text field the same keys take back typing. */
const isUndoShortcut = (press: KeyPress, inTextField: boolean): boolean =>
  (press.ctrlKey || press.metaKey) &&
  press.key.toLowerCase() === "z" &&
  !(press.altKey || press.shiftKey || press.isComposing || inTextField);

/**
 * `closest` also finds a field around the target, such as a span inside a textbox role. A target
 * that is no HTMLElement counts as outside.
 */
const isInTextField = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement &&
  (target.isContentEditable || target.closest('input, textarea, [role="textbox"]') !== null);
