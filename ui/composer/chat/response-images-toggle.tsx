/*
 * Draws the button that turns pictures in answers on or off. Whether it shows as on is for
 * wantsResponseMedia to say, from the app's state and the choice kept here, which holds only
 * without an open canvas.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { toggleResponseMedia, wantsResponseMedia } from "./chat-settings.ts";
import { useChatStore } from "./chat-store.ts";
import { ToolToggle } from "./tool-toggle.tsx";

export const ResponseImagesToggle = () => {
  const { t } = useLanguage();
  const ownChoice = useChatStore(({ responseMedia }) => responseMedia);
  const isOn = useAppStore((state) => wantsResponseMedia(state, ownChoice));
  return (
    <ToolToggle name={t("回答配图", "Response images")} isOn={isOn} onToggle={toggleResponseMedia}>
      <ActionIcon kind="image" />
    </ToolToggle>
  );
};
