/*
 * Renders the whole message box and chooses between two bodies: the working tools and field once a
 * model is set, or a prompt to open the settings while there is none. The outer div hears presses
 * and clicks in the capture phase, so the keyboard handlers run before those of the buttons
 * inside. Folding and sending are handed up through the props, and this code holds no state of its
 * own.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { setSettingsOpen } from "#ui/store/app-store.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { AttachmentChips } from "../attachments/attachment-chips.tsx";
import { AttachmentMenu } from "../attachments/attachment-menu.tsx";
import { ModelSelects } from "../chat/model-selects.tsx";
import { WebSearchToggle } from "../chat/web-search-toggle.tsx";
import { announceComposerControls, keepKeyboardOnPointerDown } from "../keyboard/keep-keyboard.ts";
import { SendButton } from "../sending/send-button.tsx";
import { useComposerStore } from "./composer-store.ts";
import { ContextLine } from "./context-line.tsx";
import { MessageField } from "./message-field.tsx";

interface ComposerCardProps {
  /**
   * Adds the collapse button and lets the field grow; on an empty canvas neither applies.
   */
  readonly inDetail: boolean;
  readonly onCollapse: () => void;
  readonly onMessageSent: ((sent: SendResult) => void) | undefined;
  readonly onInputFocus: (() => void) | undefined;
}

/** Top to bottom: where the message goes, the tools, the field, the model. Each part reads what it shows by itself. */
export const ComposerCard = ({ inDetail, onCollapse, onMessageSent, onInputFocus }: ComposerCardProps) => {
  // Selecting a boolean rather than the model means that switching from one model to another does
  // not render the card again; only gaining or losing one does.
  const hasModel = useComposerStore(({ model }) => model !== null);
  return (
    <div
      className="composer-card"
      onPointerDownCapture={keepKeyboardOnPointerDown}
      onClickCapture={announceComposerControls}
    >
      <ContextLine />
      {hasModel ? (
        <>
          <div className="composer-primary-actions">
            <div className="composer-leading-actions">
              <WebSearchToggle />
              <AttachmentMenu />
            </div>
            {inDetail && <CollapseButton onCollapse={onCollapse} />}
          </div>
          <AttachmentChips />
          <div className="composer-input-surface">
            <MessageField growing={inDetail} onFocus={onInputFocus} />
            <SendButton onMessageSent={onMessageSent} />
          </div>
          <ModelSelects />
        </>
      ) : (
        <NoModels />
      )}
    </div>
  );
};

/**
 * The `data-composer-fold` mark is what `fold` in the composer looks up to hand over the focus
 * after unfolding, so it must stay on this button.
 */
const CollapseButton = ({ onCollapse }: Pick<ComposerCardProps, "onCollapse">) => {
  const { t } = useLanguage();
  return (
    <button
      type="button"
      className="button composer-collapse"
      data-composer-fold
      aria-expanded
      title={t("折叠输入框，保留草稿", "Collapse composer and keep draft")}
      onClick={onCollapse}
    >
      {t("折叠", "Collapse")}
      <ActionIcon kind="chevron-down" />
    </button>
  );
};

const NoModels = () => {
  const { t } = useLanguage();
  return (
    <div className="composer-empty">
      <p>{t("还没有可用的模型,先配置一个 Provider", "No models are available. Configure a provider first.")}</p>
      <button type="button" className="button button-line" onClick={() => setSettingsOpen(true)}>
        {t("打开设置", "Open settings")}
      </button>
    </div>
  );
};
