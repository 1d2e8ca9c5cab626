import { useLanguage } from "#engine/language/use-language.ts";
import { usePress } from "#ui/shared/gestures/use-press.ts";
import { WebIcon } from "#ui/shared/icons/composer-icons.tsx";
import { supportsWebSearch } from "#ui/shared/models/model-cost.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { providerOf, toggleWebSearch, wantsWebSearch } from "./chat-settings.ts";
import { useChatStore } from "./chat-store.ts";

export const WebSearchToggle = () => {
  const { t } = useLanguage();
  const chosen = useChatStore(({ model }) => model);
  const ownChoice = useChatStore(({ webSearch }) => webSearch);
  const provider = useAppStore((state) => providerOf(state, chosen));
  const isWanted = useAppStore((state) => wantsWebSearch(state, ownChoice));
  const press = usePress(toggleWebSearch);
  const isOffered = chosen !== null && supportsWebSearch(provider, chosen.model);
  const isOn = isWanted && isOffered;
  const name = t("联网搜索", "Web search");
  return (
    <button
      type="button"
      className={isOn ? "composer-tool-button is-active" : "composer-tool-button"}
      data-tone="sky"
      aria-label={name}
      aria-pressed={isOn}
      title={isOffered ? name : t("当前模型不支持联网搜索", "The selected model does not support web search")}
      disabled={!isOffered}
      {...press}
    >
      <WebIcon />
    </button>
  );
};
