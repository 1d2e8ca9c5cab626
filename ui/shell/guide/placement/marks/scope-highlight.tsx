import { useLanguage } from "#engine/language/use-language.ts";
import type { ScopeMark } from "../guide-marks.ts";
import { PointingHand } from "./pointing-hand.tsx";

interface ScopeHighlightProps extends ScopeMark {
  /** Shows that the global entry is to be pressed. */
  readonly isAwaited: boolean;
}

/** The frame around an entry, which says for how much it stands. */
export const ScopeHighlight = ({ scope, area, label, isAwaited }: ScopeHighlightProps) => {
  const { t } = useLanguage();
  return (
    <div className="onboarding-highlight onboarding-scope-highlight" data-guide-scope={scope} style={area}>
      <span className="guide-label" style={{ left: label.left - area.left, top: label.top - area.top }}>
        {scope === "global" ? t("全局", "Global") : t("本地 · 当前画布", "Local · This canvas")}
      </span>
      {isAwaited && scope === "global" && (
        <span className="onboarding-entry-gesture" data-guide-entry-gesture>
          <PointingHand />
        </span>
      )}
    </div>
  );
};
