import type { ComponentProps } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "../icons/action-icon.tsx";

interface InboxButtonProps extends ComponentProps<"button"> {
  readonly canvasId: string;
  readonly label: string;
  readonly unread: number;
  readonly flagged: number;
  readonly "data-onboarding-activity"?: "canvas" | undefined;
}

/** Opens what has happened on a canvas, and counts what is flagged and what is unread there. */
export const InboxButton = ({ canvasId, label, unread, flagged, ...button }: InboxButtonProps) => {
  const { t } = useLanguage();
  return (
    <button
      type="button"
      className="icon-button"
      data-canvas-inbox={canvasId}
      aria-label={label}
      aria-haspopup="dialog"
      title={t("动态", "Activity")}
      {...button}
    >
      <ActionIcon kind="inbox" />
      {flagged > 0 && <FlagBadge count={flagged} />}
      {unread > 0 && <span className="badge">{unread}</span>}
    </button>
  );
};

export const FlagBadge = ({ count }: { readonly count: number }) => {
  const { t } = useLanguage();
  const label = t(`${count} 张已标记卡片`, `${count} flagged ${count === 1 ? "card" : "cards"}`);
  return (
    <span className="badge badge-flag" data-activity-flag-badge="" role="img" aria-label={label}>
      {count}
    </span>
  );
};
