/*
 * Draws the button for web search, which shows as on only when the user wants it and the chosen
 * model supports it. Where the model does not, the button is disabled and its title says why, but
 * the wish itself is left as it is.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { WebIcon } from "#ui/shared/icons/composer-icons.tsx";
import { supportsWebSearch } from "#ui/shared/models/model-cost.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { providerOf, toggleWebSearch, wantsWebSearch } from "./chat-settings.ts";
import { useChatStore } from "./chat-store.ts";
import { ToolToggle } from "./tool-toggle.tsx";

export const WebSearchToggle = () => {
  const { t } = useLanguage();
  const chosen = useChatStore(({ model }) => model);
  const ownChoice = useChatStore(({ webSearch }) => webSearch);
  const provider = useAppStore((state) => providerOf(state, chosen));
  const isWanted = useAppStore((state) => wantsWebSearch(state, ownChoice));
  // With no model chosen nothing is offered either, and the title then gives the same reason.
  const isOffered = chosen !== null && supportsWebSearch(provider, chosen.model);
  return (
    <ToolToggle
      name={t("联网搜索", "Web search")}
      title={isOffered ? undefined : t("当前模型不支持联网搜索", "The selected model does not support web search")}
      isOn={isWanted && isOffered}
      disabled={!isOffered}
      onToggle={toggleWebSearch}
    >
      <WebIcon />
    </ToolToggle>
  );
};
