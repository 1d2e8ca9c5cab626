/*
 * Renders one button per activity kind, with the number of listed items of that kind in its label
 * and, above zero, in a badge. The counts are taken anew from `items` on each render, and a press
 * hands only the kind to `onJump`; a kind with no items cannot be pressed. While `explained` is
 * set, the buttons also carry the numbers and ids that tie them to the guide's notes.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { Badge } from "#ui/shared/controls/badge.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { ReadStatusIcon } from "#ui/shared/icons/read-status-icon.tsx";
import { type ActivityKind, activityKinds, jumpTexts } from "../activity-kinds.ts";
import { type ActivityItem, isOfKind } from "./activity-list.ts";

interface JumpButtonsProps {
  readonly items: readonly ActivityItem[];
  readonly onJump: (kind: ActivityKind) => void;
  /** The guide for newcomers has a note on each of them. */
  readonly explained: boolean;
}

/** How many of the listed run, are unread and are flagged. A press leads from one to the next. */
export const JumpButtons = ({ items, onJump, explained }: JumpButtonsProps) => {
  const { t } = useLanguage();
  return activityKinds.map((kind, index) => {
    const count = items.filter((item) => isOfKind(item, kind)).length;
    const label = `${t(...jumpTexts[kind])} (${count})`;
    return (
      <button
        key={kind}
        type="button"
        className="icon-button"
        data-activity-jump={kind}
        aria-label={label}
        title={label}
        aria-describedby={explained ? `activity-jump-help-${kind}` : undefined}
        data-guide-icon={explained ? index + 1 : undefined}
        disabled={count === 0}
        onClick={() => onJump(kind)}
      >
        {kind === "unread" ? <ReadStatusIcon unread={false} /> : <ActionIcon kind={icons[kind]} />}
        {count > 0 && <Badge count={count} look={badges[kind]} />}
      </button>
    );
  });
};

/**
 * Unread has no entry because the button draws it with ReadStatusIcon before this table is
 * consulted.
 */
const icons = { running: "refresh", flagged: "flag" } as const;
const badges = { running: "running", unread: undefined, flagged: "flag" } as const;
