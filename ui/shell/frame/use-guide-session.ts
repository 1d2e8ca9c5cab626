/*
 * Runs the guide as a session laid over the normal workspace. It starts by itself when onboarding
 * is still visible, or through replay, which first notes where the user was. Turning guided on
 * makes an effect clear the panels and create a canvas. Closing and completing both go through
 * end, which returns to the noted place if there is one and otherwise moves on to another new
 * canvas. The lock on the canvas list belongs to the caller and is changed here through
 * setListLocked.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { phoneWidthQuery, useMediaQuery } from "#ui/shared/layout/layout-queries.ts";
import { dismissOnboarding, isOnboardingVisible } from "#ui/shared/onboarding-storage.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore, setBanner, setSettingsOpen } from "#ui/store/app-store.ts";
import { createCanvas } from "#ui/store/canvases/canvas-list.ts";
import { openCanvas, selectNode } from "#ui/store/canvases/open-canvas.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";
import { storeSession } from "#ui/store/store-session.ts";
import type { GuidedEntry } from "../guide/flow/use-guided-dialogs.ts";
import { stepCount } from "../guide/step-count.ts";
import type { Panels } from "../panels/use-panels.ts";

/** Where somebody was who has asked for the guide again, and to where they return. */
interface PreGuideSnapshot
  extends Pick<AppState, "currentCanvasId" | "selectedNodeId" | "pendingAttachmentDrafts" | "pendingCodebases"> {
  /**
   * These two come from the layout and not from the store, so they are noted beside the picked
   * store fields.
   */
  readonly detailVisible: boolean;
  readonly sidebarHidden: boolean;
}

/** The guide for newcomers: when it runs, and what it may do with the panels. */
export const useGuideSession = (panels: Panels, setListLocked: (locked: boolean) => void) => {
  const { layout, detail, closeDrawer, sidebarHidden, setSidebarHidden } = panels;
  const [guided, setGuided] = useState(isOnboardingVisible);
  const [readyEntry, setReadyEntry] = useState<GuidedEntry | null>(null);
  // Stays null when the guide started by itself, which is how end tells the two cases apart. No
  // render depends on it, so a ref will do.
  const snapshot = useRef<PreGuideSnapshot>(null);
  const extraSearchStep = useMediaQuery(phoneWidthQuery);

  const hideList = (): void => {
    closeDrawer();
    setSidebarHidden(true);
  };
  // The panel starts to close before the list is hidden, but hiding does not wait for it. The
  // promise lets a caller wait for the close.
  const showCanvas = (): Promise<void> => {
    const closed = detail.close();
    hideList();
    return closed;
  };

  // An effect event sees the current panels without being a dependency. With panels among the
  // dependencies, a moved panel could run the effect again and create one more canvas.
  const begin = useEffectEvent((): void => {
    void showCanvas();
    void createCanvas();
  });
  useEffect(() => {
    if (guided) begin();
  }, [guided]);

  // The snapshot has to be taken before setGuided(true), since the effect then switches canvas and
  // moves the panels.
  const replay = (): void => {
    const { currentCanvasId, selectedNodeId, pendingAttachmentDrafts, pendingCodebases } = appStore.getState();
    const work = { currentCanvasId, selectedNodeId, pendingAttachmentDrafts, pendingCodebases };
    snapshot.current = { ...work, detailVisible: layout.detailVisible, sidebarHidden };
    setSettingsOpen(false);
    setListLocked(true);
    setGuided(true);
  };

  const end = (): void => {
    const before = snapshot.current;
    // Cleared at once, so that a later end without a replay before it does not return to an old
    // place.
    snapshot.current = null;
    setSettingsOpen(false);
    dismissOnboarding();
    setGuided(false);
    setListLocked(false);
    const leave = before ? returnTo(before) : createCanvas().then(showCanvas);
    leave.catch((error: unknown) => setBanner(cleanErrorMessage(error)));
  };

  const returnTo = async (before: PreGuideSnapshot): Promise<void> => {
    const { currentCanvasId: canvasId, selectedNodeId, pendingAttachmentDrafts, pendingCodebases } = before;
    const session = storeSession();
    // The canvas may have been deleted during the guide. Then null is opened in its place.
    const isThere = appStore.getState().canvases.some(({ id }) => id === canvasId);
    await openCanvas(isThere ? canvasId : null);
    // The session may end while the canvas opens. Its selection and drafts must not be written
    // into the next one.
    if (session.ended) return;
    // Checked after openCanvas, against the nodes then in the store. A card that is gone leaves
    // nothing selected.
    selectNode(appStore.getState().nodes.has(selectedNodeId ?? "") ? selectedNodeId : null);
    appStore.setState({ pendingAttachmentDrafts, pendingCodebases });
    if (before.detailVisible) detail.open();
    else await detail.close();
    // Last, since on a tablet the closing panel takes the list along.
    setSidebarHidden(before.sidebarHidden);
  };

  // While the guide runs there is no replay, so a second start cannot overwrite the snapshot with
  // a place inside the guide.
  return {
    guided,
    total: stepCount(extraSearchStep),
    readyEntry,
    replay: guided ? undefined : replay,
    end,
    guideProps: {
      detailVisible: layout.detailVisible,
      canvasListVisible: layout.listVisible,
      drawerLayout: layout.drawer,
      extraSearchStep,
      onEntryReady: setReadyEntry,
      onOpenCanvasList: panels.showList,
      // Lifts the lock set at the start but hides the list, so that the user can be asked to open
      // it.
      onPrepareCanvasList: () => {
        setListLocked(false);
        hideList();
      },
      onShowCanvas: showCanvas,
      onShowControls: () => {
        hideList();
        detail.open();
      },
      onClose: end,
      onComplete: end,
    },
  };
};
