import { drawerLayout } from "#ui/shared/layout/device-layout.ts";
import type { PagePlatform } from "#ui/shared/layout/page-platform.ts";

export interface Screen {
  readonly platform: PagePlatform;
  readonly iPad: boolean;
  readonly mobile: boolean;
  readonly medium: boolean;
}

export interface PanelFlags {
  readonly drawerOpen: boolean;
  /** Of the canvas list where it stands beside the canvas. */
  readonly sidebarHidden: boolean;
  readonly detailVisible: boolean;
  readonly settingsOpen: boolean;
  /** The guide for newcomers has not come to the canvas list yet, and nothing opens it. */
  readonly listLocked: boolean;
}

export interface PanelLayout
  extends Pick<Screen, "iPad" | "mobile">,
    Pick<PanelFlags, "drawerOpen" | "detailVisible" | "listLocked"> {
  /** A phone or a tablet. */
  readonly handheld: boolean;
  /** The canvas list slides over the canvas, and does not stand beside it. */
  readonly drawer: boolean;
  readonly listVisible: boolean;
  /** What a swipe from the window's left edge does; null where there is no strip for it. */
  readonly edgeSwipe: "show-list" | "close-detail" | null;
  /** Tablets slide the list in and out by a swipe on it or its tab. */
  readonly sidebarSwipe: boolean;
}

export const isHandheld = ({ platform, iPad, mobile }: Screen): boolean => mobile || iPad || platform === "android";

/** A small Android tablet has room for one panel beside the canvas, not for both. */
export const fitsOnePanel = ({ platform, medium }: Screen): boolean => platform === "android" && medium;

export const panelLayout = (screen: Screen, flags: PanelFlags): PanelLayout => {
  const { platform, iPad, mobile, medium } = screen;
  const { sidebarHidden, detailVisible, settingsOpen, listLocked } = flags;
  const window = { platform, isMobileLayout: mobile, isMediumWindow: medium, detailOpen: detailVisible };
  const drawer = drawerLayout(window).useDrawerLayout;
  const drawerOpen = drawer && flags.drawerOpen;
  const handheld = isHandheld(screen);
  const swipes = handheld && !settingsOpen && !listLocked;
  const hasStrip = swipes && !drawerOpen && (drawer || sidebarHidden || (iPad && detailVisible));
  const closesDetail = detailVisible && (iPad || (platform === "android" && !mobile));
  return {
    iPad,
    mobile,
    handheld,
    drawer,
    drawerOpen,
    detailVisible,
    listLocked,
    listVisible: drawer ? drawerOpen : !sidebarHidden,
    edgeSwipe: hasStrip ? (closesDetail ? "close-detail" : "show-list") : null,
    sidebarSwipe: swipes && !mobile,
  };
};
