import type { CardDetailPanelProps } from "#ui/canvas/detail/card-detail-panel.tsx";
import { lateCode, OnDemand } from "#ui/store/on-demand.tsx";

/** Comes while the workspace opens if the panel was open the last time, else once the canvas stands. */
export const detailPanelCode = lateCode(() => import("#ui/canvas/detail/card-detail-panel.tsx"));

export const DetailPanel = (props: CardDetailPanelProps) => (
  <OnDemand code={detailPanelCode} onFailure={props.onClose}>
    {({ CardDetailPanel }) => <CardDetailPanel {...props} />}
  </OnDemand>
);
