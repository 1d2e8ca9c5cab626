import {
  type KeyboardEvent,
  type RefObject,
  type TextareaHTMLAttributes,
  useEffect,
  useLayoutEffect,
  useRef,
} from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useFieldText } from "#ui/shared/use-field-text.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { setDraftText, useDraft } from "../draft/drafts.ts";
import { useComposerKeyboardLayout } from "../keyboard/use-keyboard-layout.ts";
import "./message-field.css";

/** Whatever a text area takes, but the text: that is the draft's. */
export interface FieldAttributes
  extends Omit<TextareaHTMLAttributes<HTMLTextAreaElement>, "value" | "defaultValue" | "onChange" | "rows" | "style"> {
  readonly ref?: RefObject<HTMLTextAreaElement | null> | undefined;
}

interface MessageFieldProps extends FieldAttributes {
  /** Begins with one line and grows with its text. Otherwise it has four. */
  readonly growing: boolean;
}

/** The one view that renders for a key press. */
export const MessageField = ({ growing, ref, onKeyDown, ...attributes }: MessageFieldProps) => {
  const { t } = useLanguage();
  const ownRef = useRef<HTMLTextAreaElement>(null);
  const field = ref ?? ownRef;
  const key = useAppStore(currentDraftKey);
  const text = useDraft((whole) => whole);
  useFieldText(field, text);
  useFittedHeight(field, text, growing);
  useComposerKeyboardLayout(field);
  return (
    <textarea
      enterKeyHint="enter"
      aria-label={t("消息", "Message")}
      placeholder={t("输入消息…", "Type a message…")}
      {...attributes}
      ref={field}
      rows={growing ? 1 : 4}
      onChange={(event) => setDraftText(key, event.target.value)}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        keepEnterToItself(event);
      }}
    />
  );
};

/** Enter is a line break and nothing else, to whatever lies around the field too. */
const keepEnterToItself = (event: KeyboardEvent): void => {
  if (event.key === "Enter") event.stopPropagation();
};

/** Measures for every text, and whenever the field gets another width, at which its lines break anew. */
const useFittedHeight = (field: RefObject<HTMLTextAreaElement | null>, text: string, enabled: boolean): void => {
  const fittedText = useRef<string | null>(null);
  useLayoutEffect(() => {
    const element = field.current;
    if (!enabled || !element) return;
    // Writing on at the end never needs fewer lines, and is spared the two layouts that it takes to find that out.
    const hasOnlyGrown = fittedText.current !== null && text.startsWith(fittedText.current);
    if (!hasOnlyGrown) fitHeight(element);
    else if (element.scrollHeight > element.clientHeight) element.style.height = `${element.scrollHeight}px`;
    fittedText.current = text;
  }, [field, text, enabled]);
  useEffect(() => {
    const element = field.current;
    if (!enabled || !element) return;
    let width = element.offsetWidth;
    let frame = 0;
    const sizes = new ResizeObserver(() => {
      if (element.offsetWidth === width) return;
      width = element.offsetWidth;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => fitHeight(element));
    });
    sizes.observe(element);
    return () => {
      sizes.disconnect();
      cancelAnimationFrame(frame);
    };
  }, [field, enabled]);
};

/** The styles set the greatest height, beyond which the text scrolls. */
const fitHeight = (field: HTMLTextAreaElement): void => {
  // An empty field has its one line, and a message that is sent brings enough to lay out.
  if (field.value === "") {
    field.style.height = "";
    return;
  }
  const frame = field.parentElement;
  if (!frame) return;
  // The frame holds its height meanwhile. Else the answer above would grow for a moment, and lose its reading position.
  frame.style.minHeight = `${frame.offsetHeight}px`;
  Object.assign(field.style, { height: "0", minHeight: "0" });
  Object.assign(field.style, { height: `${field.scrollHeight}px`, minHeight: "" });
  frame.style.minHeight = "";
};
