import { useCallback, useEffect, useEffectEvent, useState } from "react";
import { useStore } from "zustand";
import { lateCode, OnDemand, useFetchAhead } from "#ui/agent/on-demand.tsx";
import { appStore } from "#ui/store/app-store.ts";
import { activityInboxStore } from "#ui/store/small-stores/activity-inbox-store.ts";
import type { ActivityFilter } from "./dialog/activity-list.ts";
import { dropOldToasts } from "./inbox/activity-state.ts";
import { subscribeToNotices } from "./inbox/notice-intake.ts";
import { type NoticeTarget, openNotice } from "./inbox/open-notice.ts";
import { OnScreenNotices } from "./on-screen/on-screen-notices.tsx";

interface ActivityCenterProps {
  readonly detailVisible: boolean;
  /** The card of a notice has been selected, and wants to be read. It should keep its identity. */
  readonly onOpenCard: () => void;
}

const dialogCode = lateCode(() => import("./dialog/activity-dialog.tsx"));
const close = (): void => activityInboxStore.setOpen(false);

/** Everything that runs, ends and asks on the account's canvases: as it happens on the screen, and as a list on demand. */
export const ActivityCenter = ({ detailVisible, onOpenCard }: ActivityCenterProps) => {
  const open = useStore(activityInboxStore, (state) => state.open);
  const [filter, setFilter] = useState<ActivityFilter>("all");
  const openCardOf = useCallback((notice: NoticeTarget) => void openNotice(notice, onOpenCard), [onOpenCard]);
  useNotices(detailVisible, openCardOf);
  useFetchAhead(dialogCode);
  return (
    <>
      {open && (
        <OnDemand code={dialogCode} onFailure={close}>
          {({ ActivityDialog }) => (
            <ActivityDialog filter={filter} onFilter={setFilter} onOpen={openCardOf} onClose={close} />
          )}
        </OnDemand>
      )}
      <OnScreenNotices onOpen={openCardOf} />
    </>
  );
};

const useNotices = (detailVisible: boolean, openCardOf: (notice: NoticeTarget) => void): void => {
  const isDetailVisible = useEffectEvent(() => detailVisible);
  useEffect(() => subscribeToNotices(() => isDetailVisible()), []);

  // A notification that was tapped in the system waits for this, also while the app starts.
  useEffect(() => api.notifications.onOpen(openCardOf), [openCardOf]);

  useEffect(() => dropOldToasts(appStore.getState(), detailVisible), [detailVisible]);
};
