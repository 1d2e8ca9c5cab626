import { useCallback, useEffect, useLayoutEffect, useMemo } from "react";
import { isIPad } from "#ui/shared/layout/device-layout.ts";
import { mediumWindowQuery, mobileLayoutQuery, useMediaQuery } from "#ui/shared/layout/layout-queries.ts";
import { focusPanel, leavePanel } from "#ui/shared/layout/move-focus.ts";
import { pagePlatform } from "#ui/shared/layout/page-platform.ts";
import { useStoredFlag } from "#ui/shared/stored-flag.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { focusReading } from "./detail-panel.tsx";
import { fitsOnePanel, isHandheld, type PanelLayout, panelLayout, type Screen } from "./panel-layout.ts";
import { type DetailPanelHandle, useDetailPanel } from "./use-detail-panel.ts";
import { useSidebarSwipe } from "./use-sidebar-swipe.ts";

/** The canvas list and the detail panel. What goes to the canvas and the composer keeps its identity. */
export interface Panels {
  readonly layout: PanelLayout;
  readonly detail: DetailPanelHandle;
  /** Of the canvas list where it stands beside the canvas. */
  readonly sidebarHidden: boolean;
  readonly setSidebarHidden: (hidden: boolean) => void;
  /** As a drawer or beside the canvas, whichever the layout is. */
  readonly showList: () => void;
  readonly hideList: () => void;
  readonly closeDrawer: () => void;
  /** The user turns to the work: where the window is too small for all, the list steps back. */
  readonly makeRoom: () => void;
  /** Brings the selected card before the reader. */
  readonly showCard: () => void;
}

export const usePanels = (listLocked: boolean): Panels => {
  const screen = useScreen();
  const settingsOpen = useAppStore((state) => state.settingsOpen);
  const [drawerOpen, setDrawerOpen] = useStoredFlag("mossferry.sidebarOpen", false);
  const [sidebarHidden, setSidebarHidden] = useStoredFlag("mossferry.sidebarHidden", screen.medium);

  const [detailVisible, detail] = useDetailPanel((moment) => {
    // Whoever closes the panel there wants to see the canvas, and not the list in its place.
    if (!isHandheld(screen)) return;
    // A drawer that is opened while the panel slides out must not be shut under the finger.
    if (moment === "start") setDrawerOpen(false);
    else setSidebarHidden(true);
  });

  const layout = panelLayout(screen, { drawerOpen, sidebarHidden, detailVisible, settingsOpen, listLocked });
  const setListVisible = (visible: boolean): void =>
    layout.drawer ? setDrawerOpen(visible) : setSidebarHidden(!visible);
  useSidebarSwipe(layout.sidebarSwipe, layout.listVisible, layout.drawer, setListVisible);

  useEffect(() => {
    if (settingsOpen || !layout.drawer) setDrawerOpen(false);
  }, [settingsOpen, layout.drawer, setDrawerOpen]);

  const listOverKeyboard = layout.handheld && layout.listVisible;
  useLayoutEffect(() => {
    const list = document.querySelector<HTMLElement>(".sidebar-shell");
    const opener = document.activeElement;
    if (!listOverKeyboard || !list || !opener || opener === document.body || list.contains(opener)) return undefined;
    // This also closes the soft keyboard.
    focusPanel(list);
    return () => leavePanel(list, opener);
  }, [listOverKeyboard]);

  const closeDrawer = useCallback(() => setDrawerOpen(false), [setDrawerOpen]);
  const onePanel = fitsOnePanel(screen);
  const makeRoom = useCallback(() => {
    if (onePanel) setSidebarHidden(true);
  }, [onePanel, setSidebarHidden]);
  const showCard = useCallback(() => {
    closeDrawer();
    detail.open();
    makeRoom();
    focusReading();
  }, [closeDrawer, detail, makeRoom]);

  const showList = (): void => {
    if (!listLocked) setListVisible(true);
  };
  const hideList = (): void => setListVisible(false);
  return { layout, detail, sidebarHidden, setSidebarHidden, showList, hideList, closeDrawer, makeRoom, showCard };
};

const useScreen = (): Screen => {
  const mobile = useMediaQuery(mobileLayoutQuery);
  const medium = useMediaQuery(mediumWindowQuery);
  return useMemo(() => {
    const platform = pagePlatform();
    const { userAgent, platform: navigatorPlatform, maxTouchPoints } = navigator;
    return { platform, iPad: isIPad({ platform, userAgent, navigatorPlatform, maxTouchPoints }), mobile, medium };
  }, [mobile, medium]);
};
