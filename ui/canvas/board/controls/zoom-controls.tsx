/*
 * Offers buttons that zoom about the middle of the board or fit all cards into view. Each press
 * computes a target viewport and hands it to the camera, which eases there. The store tells when a
 * zoom limit is reached, and the matching button is then disabled.
 */
import { memo } from "react";
import { useStore } from "zustand";
import { useLanguage } from "#engine/language/use-language.ts";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { ActionIconKind } from "#ui/shared/icons/action-icon-paths.ts";
import type { Board } from "../board.ts";
import { viewOfAllCards } from "../view/fits.ts";
import { maxZoom, minZoom, zoomAbout } from "../view-geometry.ts";
import "./controls.css";

/**
 * Zooming out divides by the same factor, so one press each way returns to the same zoom between
 * the limits.
 */
const zoomStep = 1.2;

export const ZoomControls = memo(({ board: { store, camera } }: { readonly board: Board }) => {
  const { t } = useLanguage();
  // Compared exactly, so the button stays enabled until the zoom equals the limit, and also while
  // there is no viewport.
  const isNearest = useStore(store, ({ viewport }) => viewport?.zoom === maxZoom);
  const isFurthest = useStore(store, ({ viewport }) => viewport?.zoom === minZoom);

  const zoomBy = (factor: number): void => {
    const { size } = store.getState();
    // Starts from where the camera is heading, not from where it is. Two quick presses at zoom 1
    // thus aim at 1.2 and then 1.44, even if the first movement is still under way.
    const base = camera.destination;
    if (size) camera.easeTo(zoomAbout(base, base.zoom * factor, { x: size.width / 2, y: size.height / 2 }));
  };

  const showAll = (): void => {
    const viewport = viewOfAllCards(store.getState());
    if (viewport) camera.easeTo(viewport);
  };

  const buttons = [
    { icon: "plus", label: t("放大", "Zoom in"), isDisabled: isNearest, press: () => zoomBy(zoomStep) },
    { icon: "minus", label: t("缩小", "Zoom out"), isDisabled: isFurthest, press: () => zoomBy(1 / zoomStep) },
    { icon: "expand", label: t("显示全部", "Fit view"), isDisabled: false, press: showAll },
  ] as const;

  return (
    <div className="canvas-controls">
      {buttons.map((button) => (
        <ZoomButton key={button.icon} {...button} />
      ))}
    </div>
  );
});

interface ZoomButtonProps {
  readonly icon: ActionIconKind;
  readonly label: string;
  readonly isDisabled: boolean;
  readonly press: () => void;
}

/**
 * The hook's props are spread last, so they win over those before them, including onClick.
 */
const ZoomButton = ({ icon, label, isDisabled, press }: ZoomButtonProps) => (
  <button type="button" aria-label={label} title={label} onClick={press} {...useKeptDisabled(isDisabled)}>
    <ActionIcon kind={icon} />
  </button>
);
