/*
 * Puts together the composer for conversations with a model. Whether the chat store holds a model
 * decides between two forms: the full frame with its tools, selects and notes, or a bare card that
 * leads to the settings. Sending and attachment rules are not handled here; they reach the frame
 * through `chatMode`.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { setSettingsOpen } from "#ui/store/app-store.ts";
import { ComposerCard } from "../parts/composer-card.tsx";
import { ComposerFrame, type ComposerPlace } from "../parts/composer-frame.tsx";
import { ChatContextLine } from "./chat-context-line.tsx";
import { chatMode } from "./chat-mode.ts";
import { ChatNotes } from "./chat-notes.tsx";
import { useChatStore } from "./chat-store.ts";
import { CodebaseChips } from "./codebase-chips.tsx";
import { ModelSelects } from "./model-selects.tsx";
import { ResponseImagesToggle } from "./response-images-toggle.tsx";
import { WebSearchToggle } from "./web-search-toggle.tsx";
import "./chat-composer.css";

export const ChatComposer = (place: ComposerPlace) => {
  // Selecting a boolean keeps a switch from one model to another from rendering the whole
  // composer.
  const hasModel = useChatStore(({ model }) => model !== null);
  // Shared by both forms, so the user sees where a message would go even without a model.
  const context = <ChatContextLine />;
  if (!hasModel) {
    return (
      <ComposerCard context={context} modeChoice={place.modeChoice}>
        <NoModels />
      </ComposerCard>
    );
  }
  return (
    <ComposerFrame
      {...place}
      mode={chatMode}
      context={context}
      tools={
        <>
          <WebSearchToggle />
          <ResponseImagesToggle />
        </>
      }
      selects={<ModelSelects />}
    >
      <CodebaseChips />
      <ChatNotes />
    </ComposerFrame>
  );
};

/**
 * Stands in for the field, since without a model `composeMessage` would have nothing to send.
 */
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
