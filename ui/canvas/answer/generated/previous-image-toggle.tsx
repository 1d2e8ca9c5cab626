/*
 * Folds its children behind a button that shows and hides them. They are mounted only while shown,
 * so a picture inside begins to load when it is unfolded and loses its state when it is folded
 * again.
 */
import { type ReactNode, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { keptFromCanvas } from "../../canvas-events.ts";

/** A picture of which the answer shows a revision, folded away. */
export const PreviousImageToggle = ({ children }: { readonly children: ReactNode }) => {
  const { t } = useLanguage();
  const [isShown, setShown] = useState(false);
  return (
    <span className="previous-image nodrag nopan" {...keptFromCanvas}>
      <button type="button" aria-expanded={isShown} onClick={() => setShown(!isShown)}>
        {isShown ? t("收起修订前的图片", "Hide previous image") : t("查看修订前的图片", "Show previous image")}
        <ActionIcon kind={isShown ? "chevron-up" : "chevron-down"} />
      </button>
      {isShown && children}
    </span>
  );
};
