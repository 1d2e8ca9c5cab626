import { type ReactNode, useRef, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { type SwipeSide, useRowSwipe } from "./use-row-swipe.ts";

interface ActivityRowProps {
  readonly read: boolean;
  readonly flagged: boolean;
  /** It cannot be swiped. */
  readonly disabled: boolean;
  readonly running: boolean;
  readonly onToggle: () => Promise<void>;
  readonly onToggleFlag: () => Promise<void>;
  readonly children: ReactNode;
}

/** A row that is worked by swipes: to the right for read or unread, to the left for the flag. */
export const ActivityRow = (props: ActivityRowProps) => {
  const { read, flagged, disabled, running, onToggle, onToggleFlag, children } = props;
  const content = useRef<HTMLDivElement>(null);
  // While the row comes back it goes on saying what was done, and not what a further swipe would do.
  const [done, setDone] = useState<Pick<ActivityRowProps, "read" | "flagged"> | null>(null);
  const [side, swipe] = useRowSwipe(content, !disabled && !running, (towards) => {
    setDone({ read, flagged });
    return towards === "read" ? onToggle() : onToggleFlag();
  });
  if (side === null && done) setDone(null);

  return (
    <div className={running ? "activity-row is-generating" : "activity-row"} data-inbox-row data-read={read}>
      {side && <SwipeAction side={side} {...(done ?? { read, flagged })} />}
      <div ref={content} className="activity-content" {...swipe}>
        {children}
        {running && <span className="ferry-line" />}
      </div>
    </div>
  );
};

interface SwipeActionProps extends Pick<ActivityRowProps, "read" | "flagged"> {
  readonly side: SwipeSide;
}

const SwipeAction = ({ side, read, flagged }: SwipeActionProps) => {
  const { t } = useLanguage();
  const texts = {
    read: read ? t("未读", "Unread") : t("已读", "Read"),
    flag: flagged ? t("取消标记", "Unflag") : t("标记", "Flag"),
  };
  const tone = side === "flag" ? "red" : read ? "violet" : "sky";
  return (
    <div className="activity-action" data-inbox-swipe-action={side} data-tone={tone} aria-hidden="true">
      <span>{texts[side]}</span>
    </div>
  );
};
