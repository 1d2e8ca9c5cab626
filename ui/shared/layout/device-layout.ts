interface DeviceFacts {
  readonly platform: string | undefined;
  readonly userAgent: string;
  readonly navigatorPlatform: string;
  readonly maxTouchPoints: number;
}

interface WindowFacts {
  readonly platform: string | undefined;
  readonly isMobileLayout: boolean;
  readonly isMediumWindow: boolean;
  readonly detailOpen: boolean;
}

interface Anchor {
  readonly anchorTop: number;
  readonly viewportTop: number;
  readonly gap?: number;
  readonly margin?: number;
}

/** Newer iPads call themselves a Mac; only their touch screen gives them away. */
export const isIPad = ({ platform, userAgent, navigatorPlatform, maxTouchPoints }: DeviceFacts): boolean =>
  platform === "ios" &&
  (/\biPad\b/i.test(userAgent) ||
    navigatorPlatform === "iPad" ||
    (navigatorPlatform === "MacIntel" && maxTouchPoints > 1));

/** The canvas list becomes a drawer where there is no room for it beside the canvas and the detail panel. */
export const drawerLayout = ({ platform, isMobileLayout, isMediumWindow, detailOpen }: WindowFacts) => {
  const isDrawer = isMobileLayout || (platform === "android" && isMediumWindow && detailOpen);
  return { showDrawerButton: isDrawer, useDrawerLayout: isDrawer } as const;
};

/** The height in whole pixels that a panel may take when it opens above its anchor. */
export const spaceAboveAnchor = ({ anchorTop, viewportTop, gap = 8, margin = 8 }: Anchor): number => {
  const space = Math.floor(anchorTop - viewportTop - gap - margin);
  return Number.isFinite(space) ? Math.max(0, space) : 0;
};
