interface BadgeProps {
  readonly count: number;
  readonly look?: "flag" | "running";
}

/** The styles write the count, which is no part of the name of the button that it sits on. */
export const Badge = ({ count, look }: BadgeProps) => (
  <span
    className={look ? `badge badge-${look}` : "badge"}
    data-count={count}
    data-activity-flag-badge={look === "flag" ? "" : undefined}
  />
);
