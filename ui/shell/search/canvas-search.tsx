import { useState } from "react";
import { useStore } from "zustand";
import { lateCode, OnDemand, useFetchAhead } from "#ui/agent/on-demand.tsx";
import { searchDialogStore } from "#ui/store/small-stores/search-dialog-store.ts";
import type { SearchPlaces } from "./search-canvases.ts";
import { searchableNodeFields } from "./search-snippet.ts";
import { useSearchShortcuts } from "./use-search-shortcuts.ts";

interface CanvasSearchProps {
  /** A card has been selected from here, and wants to be read. */
  readonly onOpenCard: () => void;
}

const dialogCode = lateCode(() => import("./search-dialog.tsx"));
const everywhere: SearchPlaces = { titles: true, fields: searchableNodeFields };

/** The search over all canvases, while it is open. Where to look is remembered until the next time. */
export const CanvasSearch = ({ onOpenCard }: CanvasSearchProps) => {
  const open = useStore(searchDialogStore, (state) => state.open);
  const [places, setPlaces] = useState(everywhere);
  useSearchShortcuts();
  useFetchAhead(dialogCode);
  if (!open) return null;
  return (
    <OnDemand code={dialogCode} onFailure={searchDialogStore.close}>
      {({ SearchDialog }) => <SearchDialog places={places} onPlaces={setPlaces} onOpenCard={onOpenCard} />}
    </OnDemand>
  );
};
