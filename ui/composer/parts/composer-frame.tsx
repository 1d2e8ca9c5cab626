import { type ReactNode, useLayoutEffect } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { DictationButton } from "../dictation/dictation-button.tsx";
import type { DictatedDraft } from "../dictation/dictation-request.ts";
import { useDictation } from "../dictation/use-dictation.ts";
import { onComposerPaste } from "../draft/add-attachments.ts";
import type { ComposerMode } from "../draft/composer-mode.ts";
import { draftStore } from "../draft/draft-store.ts";
import { draftText, setDraftText } from "../draft/drafts.ts";
import type { ModeChoice } from "../draft/use-execution-mode.ts";
import { voiceStore } from "../draft/voice-store.ts";
import { AttachmentChips } from "./attachments/attachment-chips.tsx";
import { AttachmentMenu } from "./attachments/attachment-menu.tsx";
import { ComposerCard } from "./composer-card.tsx";
import { type FieldAttributes, MessageField } from "./message-field.tsx";
import { SendButton, type SendButtonAction, type SendButtonLabels } from "./send-button.tsx";
import "./composer-frame.css";
import "./tool-button.css";

/** What every mode is given. It hands all of it on. */
export interface ComposerPlace {
  /** At the foot of the detail panel; otherwise in the middle of an empty canvas. */
  readonly inDetail: boolean;
  readonly modeChoice: ModeChoice;
  readonly onCollapse: () => void;
  readonly onMessageSent: ((sent: SendResult) => void) | undefined;
  readonly onVoiceCardCreated: (() => void) | undefined;
  readonly onInputFocus: (() => void) | undefined;
}

interface ComposerFrameProps extends ComposerPlace {
  readonly mode: ComposerMode;
  /** A `ContextLine`: where the next message goes, or why it must wait. */
  readonly context: ReactNode;
  /** Rows below the context, such as an agent's computer and folder. They take the Collapse button in, if there is one. */
  readonly target?: (collapseButton: ReactNode) => ReactNode;
  /** Buttons before the paper clip. */
  readonly tools: ReactNode;
  /** The computer that the tools are for cannot be reached. */
  readonly isRemoteOffline?: boolean | undefined;
  /** Why the paper clip cannot be used now. */
  readonly attachmentRefusal?: string | null;
  /** What stands right above the field: notes, waiting messages, open lists. */
  readonly children?: ReactNode;
  /** A placeholder, keys that are taken before the field gets them, a paste of its own. */
  readonly field?: FieldAttributes;
  readonly sendAction?: SendButtonAction | undefined;
  readonly sendLabels?: SendButtonLabels;
  /** The row below the field: who answers, and how. */
  readonly selects: ReactNode;
}

/**
 * The composer as all modes show it, top to bottom. Each part reads what it shows by itself, so that a key press renders
 * the field alone.
 */
export const ComposerFrame = (props: ComposerFrameProps) => {
  const { mode, inDetail, target } = props;
  const collapseButton = inDetail && <CollapseButton onCollapse={props.onCollapse} />;
  return (
    <ComposerCard context={props.context} modeChoice={props.modeChoice}>
      {target && <div className="composer-target">{target(collapseButton)}</div>}
      <div className="composer-primary-actions" data-remote-offline={props.isRemoteOffline || undefined}>
        <div className="composer-leading-actions">
          {props.tools}
          <AttachmentMenu rules={mode.attachmentRules} refusal={props.attachmentRefusal} />
        </div>
        {!target && collapseButton}
      </div>
      <AttachmentChips />
      {props.children && <div className="composer-notes">{props.children}</div>}
      <div className="composer-input-surface">
        <MessageField
          onPaste={(event) => onComposerPaste(mode.attachmentRules, event)}
          onFocus={props.onInputFocus}
          {...props.field}
          growing={inDetail}
        />
        <Dictation mode={mode.name} />
        <SendButton
          mode={mode}
          isChosen={props.modeChoice.mode === mode.name}
          action={props.sendAction}
          labels={props.sendLabels}
          onMessageSent={props.onMessageSent}
        />
      </div>
      <div className="composer-model-actions" data-composer-keep-keyboard>
        {props.selects}
      </div>
    </ComposerCard>
  );
};

const Dictation = ({ mode }: { readonly mode: ComposerMode["name"] }) => {
  const key = useAppStore(currentDraftKey);
  const dictation = useDictation(`${key}/${mode}`, dictatedDraft(key));
  useLayoutEffect(() => {
    voiceStore.setState({ dictation: dictation.phase });
    return () => voiceStore.setState({ dictation: "idle" });
  }, [dictation.phase]);
  return <DictationButton {...dictation} />;
};

const dictatedDraft = (key: string): DictatedDraft => ({
  read: () => draftText(key),
  write: (text) => setDraftText(key, text),
  isOnItsWay: () => draftStore.getState().sendingKeys.has(key),
  subscribe: draftStore.subscribe,
});

const CollapseButton = ({ onCollapse }: Pick<ComposerPlace, "onCollapse">) => {
  const { t } = useLanguage();
  return (
    <button
      type="button"
      className="button composer-collapse"
      data-composer-toggle
      aria-expanded
      title={t("折叠输入框，保留草稿", "Collapse composer and keep draft")}
      onClick={onCollapse}
    >
      {t("折叠", "Collapse")}
      <ActionIcon kind="chevron-down" />
    </button>
  );
};
