import type { CardDetailPanelProps } from "#ui/canvas/detail/card-detail-panel.tsx";
import { afterTwoFrames } from "#ui/shared/frame-delay.ts";
import { lateCode, OnDemand } from "#ui/store/on-demand.tsx";

/** Comes while the workspace opens if the panel was open the last time, else once the canvas stands. */
export const detailPanelCode = lateCode(() => import("#ui/canvas/detail/card-detail-panel.tsx"));

export const DetailPanel = (props: CardDetailPanelProps) => (
  <OnDemand code={detailPanelCode} onFailure={props.onClose}>
    {({ CardDetailPanel }) => <CardDetailPanel {...props} />}
  </OnDemand>
);

/** Keys and screen readers go on from the text, and not from what led there. */
export const focusReading = (): void => {
  const focus = (): void => document.querySelector<HTMLElement>(".node-detail-scroll")?.focus({ preventScroll: true });
  // If the panel does not come, the banner says why.
  detailPanelCode.load().then(
    () => afterTwoFrames(focus),
    () => undefined,
  );
};
