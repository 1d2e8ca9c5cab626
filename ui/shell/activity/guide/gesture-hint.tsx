import { useLanguage } from "#engine/language/use-language.ts";
import { PointingHand } from "../../guide/placement/marks/pointing-hand.tsx";
import "./gesture-hint.css";

interface ActivityGestureHintProps {
  /** The swipe that sets the flag, in place of the one that changes whether the row is read. */
  readonly flag: boolean;
}

const arrow = "M24 44H184M170 30l14 14-14 14";

/** Lies over a row, and shows again and again how a finger swipes it. */
export const ActivityGestureHint = ({ flag }: ActivityGestureHintProps) => {
  const { t } = useLanguage();
  const gesture = flag ? "swipe-left" : "swipe-right";
  return (
    <span className="guide-target-hint" data-guide-action-target="">
      <span
        // Another gesture begins at its beginning.
        key={gesture}
        className="activity-gesture-hint"
        data-activity-gesture={gesture}
        role="img"
        aria-label={flag ? t("向左滑动", "Swipe left") : t("向右滑动", "Swipe right")}
      >
        <svg viewBox="0 0 208 88" aria-hidden="true" focusable="false">
          <path d={arrow} />
          <path d={arrow} />
        </svg>
        <PointingHand />
      </span>
    </span>
  );
};
