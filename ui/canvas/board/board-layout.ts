import { useMemo } from "react";
import { usesTouchGestures } from "#ui/shared/gestures/gesture-values.ts";
import { isIPad } from "#ui/shared/layout/device-layout.ts";
import { mobileLayoutQuery, useMediaQuery } from "#ui/shared/layout/layout-queries.ts";
import { isPhonePlatform, pagePlatform } from "#ui/shared/layout/page-platform.ts";

/** What the board's behaviour depends on, of the device and its window. */
export interface BoardLayout {
  readonly isMobileLayout: boolean;
  /** One of the two apps, on a screen of any size. */
  readonly isApp: boolean;
  readonly isTablet: boolean;
  /** The board answers fingers itself. */
  readonly hasTouchGestures: boolean;
  /** Also a tablet or a phone may have one. */
  readonly hasMouse: boolean;
}

export const useBoardLayout = (): BoardLayout => {
  const isMobileLayout = useMediaQuery(mobileLayoutQuery);
  const hasMouse = useMediaQuery("(any-pointer: fine)");
  return useMemo(() => {
    const platform = pagePlatform();
    const { userAgent, platform: navigatorPlatform, maxTouchPoints } = navigator;
    return {
      isMobileLayout,
      isApp: isPhonePlatform(platform),
      isTablet:
        (platform === "android" && !isMobileLayout) ||
        isIPad({ platform, userAgent, navigatorPlatform, maxTouchPoints }),
      hasTouchGestures: usesTouchGestures(platform, isMobileLayout),
      hasMouse,
    };
  }, [isMobileLayout, hasMouse]);
};

/** Beside a tablet's canvas the open card is being read, and a stray tap must not close it. */
export const clearsSelection = ({ isApp, isTablet }: BoardLayout, clickCount: number): boolean =>
  !isTablet && (isApp || clickCount === 2);
