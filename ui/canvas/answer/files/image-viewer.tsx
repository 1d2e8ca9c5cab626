import { type SyntheticEvent, useEffectEvent, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { useLanguage } from "#engine/language/use-language.ts";
import { useBackPress } from "#ui/shared/use-back-press.ts";
import { followImageGestures } from "./image-gestures.ts";
import "./image-viewer.css";

interface ImageViewerProps {
  readonly src: string;
  readonly alt: string;
  readonly onClose: () => void;
}

/** A picture over the whole screen, to zoom and pan. A tap, Escape and the back button close it. */
export const ImageViewer = ({ src, alt, onClose }: ImageViewerProps) => {
  const { t } = useLanguage();
  const dialog = useRef<HTMLDialogElement>(null);
  const picture = useRef<HTMLImageElement>(null);
  const close = useEffectEvent(onClose);
  useBackPress(true, onClose, "viewer");

  useLayoutEffect(() => {
    const stage = dialog.current;
    if (!stage || !picture.current) return undefined;
    stage.showModal();
    const stopFollowing = followImageGestures(stage, picture.current, () => close());
    return () => {
      stopFollowing();
      // Closed while it is still in the page, a dialog gives the focus back by itself.
      stage.close();
    };
  }, []);

  return createPortal(
    <dialog
      ref={dialog}
      className="image-viewer nodrag nopan nowheel"
      data-image-viewer=""
      aria-label={t("图片预览", "Image preview")}
      onCancel={(event) => {
        event.preventDefault();
        event.stopPropagation();
        onClose();
      }}
      {...keptInside}
    >
      <img ref={picture} src={src} alt={alt} draggable={false} />
    </dialog>,
    document.body,
  );
};

const stop = (event: SyntheticEvent): void => event.stopPropagation();

/** React hands events on to the components around, wherever in the page their elements stand. */
const keptInside = {
  onClick: stop,
  onDoubleClick: stop,
  onKeyDown: stop,
  onPointerDown: stop,
  onTouchStart: stop,
  onTouchMove: stop,
  onTouchEnd: stop,
  onWheel: stop,
};
