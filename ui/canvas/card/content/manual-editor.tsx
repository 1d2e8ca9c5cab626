import { useEffect, useRef, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { updateManualNodeContent } from "#ui/store/editing/manual-content.ts";
import { keptFromCanvas } from "../../canvas-events.ts";

interface ManualEditorProps {
  readonly nodeId: string;
  readonly savedText: string;
}

const saveDelayMs = 600;

/** The text of a note, saved shortly after the last key, and at once whenever the writer may not come back. */
export const ManualEditor = ({ nodeId, savedText }: ManualEditorProps) => {
  const { t } = useLanguage();
  const field = useRef<HTMLTextAreaElement>(null);
  const [text, setText] = useState(savedText);
  // Until then a finger on the text moves the canvas: a note may fill the whole screen.
  const [isWriting, setWriting] = useState(false);
  const [edit] = useState(() => createWaitingEdit(nodeId));

  useEffect(() => {
    if (document.activeElement !== field.current) setText(savedText);
  }, [savedText]);

  useEffect(() => {
    document.addEventListener("visibilitychange", edit.save);
    window.addEventListener("pagehide", edit.save);
    return () => {
      document.removeEventListener("visibilitychange", edit.save);
      window.removeEventListener("pagehide", edit.save);
      edit.save();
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
        setText(target.value);
        edit.change(target.value);
      }}
      onFocus={() => setWriting(true)}
      onBlur={() => {
        setWriting(false);
        if (text !== savedText) edit.change(text);
        edit.save();
      }}
      {...keptFromCanvas}
    />
  );
};

const createWaitingEdit = (nodeId: string) => {
  let waiting: { readonly text: string; readonly timer: ReturnType<typeof setTimeout> } | null = null;

  const save = (): void => {
    if (!waiting) return;
    const { text, timer } = waiting;
    waiting = null;
    clearTimeout(timer);
    void updateManualNodeContent(nodeId, text);
  };

  const change = (text: string): void => {
    clearTimeout(waiting?.timer);
    waiting = { text, timer: setTimeout(save, saveDelayMs) };
  };

  return { change, save };
};
