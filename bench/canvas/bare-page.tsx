/*
 * Puts a global function on the page that draws a React Flow graph with one fixed-size box per
 * position. The script first replaces the head's content and mounts a single React root in the
 * body, and each call renders into that root.
 */
import { Background, type Node, ReactFlow, type Viewport } from "@xyflow/react";
import styles from "@xyflow/react/dist/base.css?inline";
import { createRoot } from "react-dom/client";
import type { Position } from "#engine/store/records/workspace-state.ts";

declare global {
  /** Shows the bare node-graph component with an empty box at each position; without a viewport, all of them. */
  var showBareCanvas: (positions: readonly Position[], viewport: Viewport | null) => void;
}

const nodeTypes = { box: () => <div className="box" /> };
const ownStyles = "html, body { height: 100%; margin: 0 } .box { width: 340px; height: 200px; background: silver }";

document.head.innerHTML = `<meta name="viewport" content="width=device-width"><style>${styles}${ownStyles}</style>`;
const root = createRoot(document.body);

globalThis.showBareCanvas = (positions, viewport) => {
  const nodes = positions.map((position, index): Node => ({ id: `${index}`, type: "box", position, data: {} }));
  // The new key makes React mount a fresh graph on each call; defaultNodes and defaultViewport
  // count only at mounting, so a kept graph would ignore them.
  root.render(
    <ReactFlow
      key={crypto.randomUUID()}
      defaultNodes={nodes}
      nodeTypes={nodeTypes}
      defaultViewport={viewport ?? undefined}
      fitView={!viewport}
      minZoom={0.05}
      nodesDraggable={false}
      onlyRenderVisibleElements
    >
      <Background gap={24} size={1.5} />
    </ReactFlow>,
  );
};
