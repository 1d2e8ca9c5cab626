import { useCallback, useEffect, useEffectEvent, useState } from "react";
import { useStore } from "zustand";
import { afterFirstView } from "#ui/shared/frame-delay.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { appStore } from "#ui/store/app-store.ts";
import { lateCode, OnDemand, useFetchAhead } from "#ui/store/on-demand.tsx";
import type { ActivityFilter } from "./dialog/activity-list.ts";
import { useGuidedCard } from "./guide/use-guided-card.ts";
import { dropOldToasts } from "./inbox/activity-state.ts";
import { subscribeToNotices } from "./inbox/notice-intake.ts";
import { type NoticeTarget, openNotice } from "./inbox/open-notice.ts";
import { OnScreenNotices } from "./on-screen/on-screen-notices.tsx";

interface ActivityCenterProps {
  readonly detailVisible: boolean;
  /** The card of a notice has been selected, and wants to be read. It should keep its identity. */
  readonly onOpenCard: () => void;
  /** The guide for newcomers runs, in so many steps. */
  readonly guided?: boolean;
  readonly guideTotal?: number;
  /** It waits for the user to come here, and nothing may draw the eye elsewhere. */
  readonly activityEntryReady?: boolean;
}

const dialogCode = lateCode(() => import("./dialog/activity-dialog.tsx"));
const close = (): void => activityInboxStore.setOpen(false);
const openNothing = (): void => {};

/** Everything that runs, ends and asks on the account's canvases: as it happens on the screen, and as a list on demand. */
export const ActivityCenter = ({
  detailVisible,
  onOpenCard,
  guided = false,
  guideTotal = 10,
  activityEntryReady = false,
}: ActivityCenterProps) => {
  const open = useStore(activityInboxStore, (state) => state.open);
  const [filter, setFilter] = useState<ActivityFilter>("all");
  const openCardOf = useCallback((notice: NoticeTarget) => void openNotice(notice, onOpenCard), [onOpenCard]);
  useNotices(detailVisible, openCardOf);
  useFetchAhead(dialogCode);
  const guide = useGuidedCard({ open, guided, onStart: () => setFilter("all") });
  const onOpen = guide.nodeId === null ? openCardOf : openNothing;
  const continueGuide = (): void => {
    guide.complete();
    close();
  };
  return (
    <>
      {open && (
        <OnDemand code={dialogCode} onFailure={close}>
          {({ ActivityDialog }) => (
            <ActivityDialog
              key={guide.run}
              filter={filter}
              onFilter={setFilter}
              onOpen={onOpen}
              onClose={close}
              guide={
                guide.nodeId === null ? null : { nodeId: guide.nodeId, total: guideTotal, onContinue: continueGuide }
              }
            />
          )}
        </OnDemand>
      )}
      <OnScreenNotices onOpen={onOpen} guided={guided} silent={guided && activityEntryReady} />
    </>
  );
};

const useNotices = (detailVisible: boolean, openCardOf: (notice: NoticeTarget) => void): void => {
  const isDetailVisible = useEffectEvent(() => detailVisible);
  useEffect(() => {
    let unsubscribe = (): void => {};
    // To go through a long inbox takes a while, and the engine keeps the news until then.
    const callOff = afterFirstView(() => {
      unsubscribe = subscribeToNotices(() => isDetailVisible());
    });
    return () => {
      callOff();
      unsubscribe();
    };
  }, []);

  // A notification that was tapped in the system waits for this, also while the app starts.
  useEffect(() => api.notifications.onOpen(openCardOf), [openCardOf]);

  useEffect(() => dropOldToasts(appStore.getState(), detailVisible), [detailVisible]);
};
