/*
 * Shows the unread and flagged counts of one canvas on an inbox button, and opens that canvas's
 * inbox on a click. The counts come from maps keyed by canvas id.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { InboxButton } from "#ui/shared/controls/inbox-button.tsx";
import { useActivityCounts } from "#ui/store/activity/activity-counts.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";

export const CanvasActivityButton = ({ canvasId }: { readonly canvasId: string }) => {
  const { t } = useLanguage();
  const counts = useActivityCounts();
  // A canvas without an entry counts as zero, so the label has a number to read.
  const unread = counts.unread.get(canvasId) ?? 0;
  return (
    <InboxButton
      canvasId={canvasId}
      label={t(`当前画布的动态，${unread} 条未读`, `Activity for this canvas, ${unread} unread`)}
      unread={unread}
      flagged={counts.flagged.get(canvasId) ?? 0}
      data-onboarding-activity="canvas"
      onClick={() => activityInboxStore.openCanvasInbox(canvasId)}
    />
  );
};
