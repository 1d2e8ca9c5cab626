import { useEffect, useRef, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useFittedHeight } from "#ui/shared/use-fitted-height.ts";
import { updateManualNodeContent } from "#ui/store/editing/manual-content.ts";
import { keptFromCanvas } from "../../canvas-events.ts";

interface ManualEditorProps {
  readonly nodeId: string;
  /** What the note says, here or since the last sync. */
  readonly savedText: string;
  /** The card has the height that the user gave it, and the text all of that. */
  readonly resized: boolean;
}

const saveDelayMs = 600;

/** The text of a note, saved shortly after the last key, and at once whenever the writer may not come back. */
export const ManualEditor = ({ nodeId, savedText, resized }: ManualEditorProps) => {
  const { t } = useLanguage();
  /** What was typed and is not saved yet. A field in which nobody types follows the other devices. */
  const [typed, setTyped] = useState<string | null>(null);
  // Until then a finger on the text moves the canvas: a note may fill the whole screen.
  const [isWriting, setWriting] = useState(false);
  const [edit] = useState(() =>
    createWaitingEdit(nodeId, (text) => setTyped((current) => (current === text ? null : current))),
  );

  const text = typed ?? savedText;
  const field = useRef<HTMLTextAreaElement>(null);
  useFittedHeight(field, text, !resized);

  useEffect(() => {
    document.addEventListener("visibilitychange", edit.save);
    window.addEventListener("pagehide", edit.save);
    return () => {
      document.removeEventListener("visibilitychange", edit.save);
      window.removeEventListener("pagehide", edit.save);
      void edit.save();
    };
  }, [edit]);

  return (
    <textarea
      ref={field}
      className={`turn-note-field nodrag nowheel${isWriting ? " nopan" : ""}`}
      aria-label={t("方框内容", "Card content")}
      placeholder={t("输入内容…", "Type content…")}
      value={text}
      onChange={({ target }) => {
        setTyped(target.value);
        edit.change(target.value);
      }}
      onFocus={() => setWriting(true)}
      onBlur={() => {
        setWriting(false);
        void edit.save();
      }}
      {...keptFromCanvas}
    />
  );
};

const createWaitingEdit = (nodeId: string, onSaved: (text: string) => void) => {
  let waiting: string | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const save = async (): Promise<void> => {
    clearTimeout(timer);
    const text = waiting;
    if (text === null) return;
    waiting = null;
    if (await updateManualNodeContent(nodeId, text)) onSaved(text);
    // Whoever leaves the field next tries again.
    else waiting ??= text;
  };

  const change = (text: string): void => {
    clearTimeout(timer);
    waiting = text;
    timer = setTimeout(save, saveDelayMs);
  };

  return { change, save };
};
