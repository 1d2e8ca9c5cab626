import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { onInterfaceEvent, sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { lateCode, OnDemand, useFetchAhead } from "#ui/store/on-demand.tsx";
import { searchDialogStore } from "#ui/store/search-dialog-store.ts";
import type { SearchPlaces } from "./search-canvases.ts";
import { searchableNodeFields } from "./search-snippet.ts";
import { useSearchShortcuts } from "./use-search-shortcuts.ts";

interface CanvasSearchProps {
  /** A card has been selected from here, and wants to be read. */
  readonly onOpenCard: () => void;
  /** The guide for newcomers runs, in so many steps. */
  readonly guided?: boolean;
  readonly guideTotal?: number;
}

const dialogCode = lateCode(() => import("./search-dialog.tsx"));
const everywhere: SearchPlaces = { titles: true, fields: searchableNodeFields };

/** The search over all canvases, while it is open. Where to look is remembered until the next time. */
export const CanvasSearch = ({ onOpenCard, guided = false, guideTotal = 10 }: CanvasSearchProps) => {
  const open = useStore(searchDialogStore, (state) => state.open);
  const [places, setPlaces] = useState(everywhere);
  const isExplained = useGuideStep(open);
  useSearchShortcuts(!guided);
  useFetchAhead(dialogCode);
  if (!open) return null;
  return (
    <OnDemand code={dialogCode} onFailure={searchDialogStore.close}>
      {({ SearchDialog }) => (
        <SearchDialog
          places={places}
          onPlaces={setPlaces}
          onOpenCard={onOpenCard}
          guideTotal={isExplained ? guideTotal : null}
        />
      )}
    </OnDemand>
  );
};

/** Whether the guide has led the user here. It goes on when the dialog closes, in whatever way. */
const useGuideStep = (open: boolean): boolean => {
  const [isExplained, setExplained] = useState(false);
  useEffect(() => onInterfaceEvent("mossferry:search-guide-entry", () => setExplained(true)), []);
  useEffect(() => {
    if (open || !isExplained) return;
    setExplained(false);
    sendInterfaceEvent("mossferry:search-guide-complete");
  }, [open, isExplained]);
  return isExplained;
};
