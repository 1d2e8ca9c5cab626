import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { requestDetailAtTop } from "#ui/store/app-store.ts";
import { selectNode } from "#ui/store/canvases/open-canvas.ts";
import { markNodeRead } from "#ui/store/canvases/read-state.ts";
import type { BoardLayout } from "./board-layout.ts";

/** How the board tells the shell that a card was opened. */
export interface OpenCardListeners {
  readonly onNodeSelected: () => void;
  /** Called as well in the phone's layout, where the card takes the whole screen. */
  readonly onOpenMobileDetail: () => void;
}

export const openCard = (
  card: { readonly canvasId: string; readonly nodeId: string },
  { hasTouchGestures, isMobileLayout }: BoardLayout,
  listeners: OpenCardListeners,
): void => {
  if (hasTouchGestures) closeSoftKeyboard();
  markNodeRead(card.nodeId);
  requestDetailAtTop(card.nodeId);
  selectNode(card.nodeId);
  // The shell looks at the selection when it is told, so that comes first.
  listeners.onNodeSelected();
  sendInterfaceEvent("mossferry:canvas-node-opened", card);
  if (isMobileLayout) listeners.onOpenMobileDetail();
};

/** A card that was reached with the Tab key keeps the focus: no keyboard hangs on it. */
const closeSoftKeyboard = (): void => {
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && !focused.matches(".react-flow__node")) focused.blur();
};
