import { type KeyboardEvent, type RefObject, type TextareaHTMLAttributes, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useFieldText } from "#ui/shared/use-field-text.ts";
import { useFittedHeight } from "#ui/shared/use-fitted-height.ts";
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
