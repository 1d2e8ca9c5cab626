/*
 * Provides the two sidebar buttons for searching all canvases and for their activity. A press
 * takes the same steps in both: leave the sidebar, show the dialog through its store, and send an
 * event for the guide if the entry is `ready`. The activity button also adds up the counts of the
 * single canvases.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { Badge } from "#ui/shared/controls/badge.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { ReadStatusIcon } from "#ui/shared/icons/read-status-icon.tsx";
import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { useActivityCounts } from "#ui/store/activity/activity-counts.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { searchDialogStore } from "#ui/store/search-dialog-store.ts";

interface SidebarEntryProps {
  /** The guide for newcomers runs. It speaks of one entry at a time, which alone is ready. */
  readonly guided: boolean;
  /**
   * Matters in two ways: during the guide an entry that is not ready is disabled, and only a ready
   * one sends its event. Without the guide the button works whatever this says.
   */
  readonly ready: boolean;
  readonly onLeave: () => void;
}

export const SearchEntry = ({ guided, ready, onLeave }: SidebarEntryProps) => {
  const { t } = useLanguage();
  return (
    <button
      type="button"
      className="sidebar-entry"
      title={t("搜索全部画布（双击 Shift）", "Search all canvases (double-tap Shift)")}
      aria-haspopup="dialog"
      data-onboarding-search=""
      disabled={guided && !ready}
      onClick={() => {
        onLeave();
        searchDialogStore.show();
        // Sent last, so that the dialog has already been told to show when a listener reacts.
        if (ready) sendInterfaceEvent("mossferry:search-guide-entry");
      }}
    >
      <ActionIcon kind="search" />
      <span className="one-line">{t("搜索全部画布", "Search all canvases")}</span>
    </button>
  );
};

export const ActivityEntry = ({ guided, ready, onLeave }: SidebarEntryProps) => {
  const { t } = useLanguage();
  const counts = useActivityCounts();
  // The maps hold one number per canvas: 2 and 3 make a total of 5. A total of 0 leaves out the
  // icon along with its badge.
  const [flagged, unread] = [sum(counts.flagged), sum(counts.unread)];
  const flaggedLabel = t(`${flagged} 张已标记卡片`, `${flagged} flagged ${flagged === 1 ? "card" : "cards"}`);
  return (
    <button
      type="button"
      className="sidebar-entry"
      aria-label={t("全部画布的动态", "Activity for all canvases")}
      aria-haspopup="dialog"
      data-onboarding-activity=""
      disabled={guided && !ready}
      onClick={() => {
        onLeave();
        activityInboxStore.setOpen(true);
        if (ready) sendInterfaceEvent("mossferry:activity-guide-entry");
      }}
    >
      <ActionIcon kind="inbox" />
      <span className="one-line">{t("动态", "Activity")}</span>
      {flagged > 0 && (
        <span className="entry-count" data-activity-flag-icon="" title={flaggedLabel}>
          <ActionIcon kind="flag" />
          <Badge count={flagged} look="flag" />
        </span>
      )}
      {unread > 0 && (
        <span className="entry-count" data-activity-envelope-icon="" title={t(`${unread} 条未读`, `${unread} unread`)}>
          <ReadStatusIcon unread={false} />
          <Badge count={unread} />
        </span>
      )}
    </button>
  );
};

/**
 * The starting value of 0 is needed for an empty map, as `reduce` throws on an empty array without
 * one.
 */
const sum = (counts: ReadonlyMap<string, number>): number =>
  [...counts.values()].reduce((total, count) => total + count, 0);
