/*
 * Shows two icon buttons that only report, through onGoTo, which edge the reader wants; the
 * scrolling is left to the caller.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useAboveKeyboard } from "../touch/use-above-keyboard.ts";
import "./reading-buttons.css";

/** To the top and to the bottom, floating over the foot of the text. */
export const ReadingButtons = ({ onGoTo }: { readonly onGoTo: (edge: "top" | "bottom") => void }) => {
  const { t } = useLanguage();
  const { ref, style } = useAboveKeyboard<HTMLFieldSetElement>();
  // Each label is the accessible name and the tooltip at once, since the buttons themselves show
  // nothing but an icon, and both follow the language in use.
  const [toTop, toBottom] = [t("到顶部", "Go to top"), t("到底部", "Go to bottom")];
  return (
    <div className="reading-position-room">
      <fieldset ref={ref} className="reading-position" aria-label={t("阅读位置", "Reading position")} style={style}>
        <button type="button" aria-label={toTop} title={toTop} onClick={() => onGoTo("top")}>
          <ActionIcon kind="up" />
        </button>
        <button type="button" aria-label={toBottom} title={toBottom} onClick={() => onGoTo("bottom")}>
          <ActionIcon kind="down" />
        </button>
      </fieldset>
    </div>
  );
};
