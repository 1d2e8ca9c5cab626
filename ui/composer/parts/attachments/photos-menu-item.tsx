import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { isPhonePlatform } from "#ui/shared/layout/page-platform.ts";

/** Only where there is a camera roll. An iPhone opens its picker at the element with `data-ios-media-picker`. */
export const PhotosAndCameraMenuItem = ({ onPick }: { readonly onPick: (kind: "image") => void }) => {
  const { t } = useLanguage();
  if (!isPhonePlatform() && !isPhoneBrowser(navigator)) return null;
  return (
    <button
      type="button"
      role="menuitem"
      className="menu-item attachment-menu-item"
      data-ios-media-picker
      onClick={() => onPick("image")}
    >
      <ActionIcon kind="image" colorful />
      {t("图片与拍摄", "Photos & Camera")}
    </button>
  );
};

/** Newer iPads call themselves a Mac. */
const isPhoneBrowser = ({ userAgent, platform, maxTouchPoints }: Navigator): boolean =>
  /iPad|iPhone|iPod|Android/.test(userAgent) || (platform === "MacIntel" && maxTouchPoints > 1);
