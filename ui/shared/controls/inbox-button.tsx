/*
 * Draws a button that carries up to two counts, the flagged one before the unread one, and leaves
 * out a count of zero.
 */
import type { ComponentProps } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "../icons/action-icon.tsx";
import { Badge } from "./badge.tsx";

/**
 * Native button props are spread after the defaults, so a caller's `title` or `aria-label` wins,
 * and a `className` replaces "icon-button" instead of adding to it.
 */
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
      {flagged > 0 && <Badge count={flagged} look="flag" />}
      {unread > 0 && <Badge count={unread} />}
    </button>
  );
};
