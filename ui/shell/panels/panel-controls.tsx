import type { MouseEvent } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { useEdgeSwipe } from "./use-edge-swipe.ts";
import type { Panels } from "./use-panels.ts";
import "./panel-controls.css";

/** What lies along the window's left edge: the strip for swipes, the drawer's tab and its backdrop. */
export const EdgeControls = ({ layout, detail, showList, closeDrawer }: Panels) => {
  const { t } = useLanguage();
  const canvasId = useAppStore((state) => state.currentCanvasId);
  const tabSwipe = useEdgeSwipe(showList);
  return (
    <>
      {layout.edgeSwipe && (
        <EdgeNavigation
          // A swipe that began on one screen does not go on on the next.
          key={`${layout.mobile} ${layout.detailVisible} ${canvasId}`}
          onSwipe={layout.edgeSwipe === "close-detail" ? detail.close : showList}
        />
      )}
      {layout.drawer && (
        <button
          type="button"
          className="mobile-menu-button"
          data-new-canvas={canvasId ? undefined : ""}
          aria-label={t("显示画布列表", "Show canvas list")}
          aria-expanded={layout.drawerOpen}
          disabled={layout.listLocked}
          onClick={showList}
          {...tabSwipe}
        >
          ›
        </button>
      )}
      {layout.drawerOpen && (
        <button
          type="button"
          className="sidebar-backdrop"
          aria-label={t("关闭画布列表", "Close canvas list")}
          onClick={closeDrawer}
        />
      )}
    </>
  );
};

/** The tab of the canvas list where it stands beside the canvas. */
export const SidebarToggle = ({ layout: { listVisible, listLocked }, showList, hideList }: Panels) => {
  const { t } = useLanguage();
  const swipe = useEdgeSwipe(showList);
  const label = listVisible ? t("隐藏画布列表", "Hide canvas list") : t("显示画布列表", "Show canvas list");
  return (
    <button
      type="button"
      className="canvas-sidebar-toggle"
      title={label}
      aria-label={label}
      aria-expanded={listVisible}
      disabled={listLocked}
      onClick={listVisible ? hideList : showList}
      {...swipe}
    >
      {listVisible ? "‹" : "›"}
    </button>
  );
};

const EdgeNavigation = ({ onSwipe }: { readonly onSwipe: () => void }) => (
  // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: for keys there are the tabs
  <div
    className="edge-navigation"
    aria-hidden="true"
    // Nothing here can take the focus, so the keyboard may stay.
    onMouseDown={(event) => event.preventDefault()}
    onClick={passTapOn}
    {...useEdgeSwipe(onSwipe)}
  />
);

/** The strip cannot be seen, and so a tap on it is meant for the control below. */
const passTapOn = ({ clientX, clientY, currentTarget }: MouseEvent): void => {
  const below = document.elementsFromPoint(clientX, clientY).find((element) => element !== currentTarget);
  below?.closest<HTMLElement>("button, a, summary, label")?.click();
};
