import { useEffectEvent, useLayoutEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { Modal } from "#ui/shared/dialog/modal.tsx";
import { enableZoomAndPan } from "./image-gestures.ts";
import "./image-viewer.css";

interface ImageViewerProps {
  readonly src: string;
  readonly alt: string;
  readonly onClose: () => void;
}

/** A picture over the whole screen, to zoom and pan. A tap, Escape and the back button close it. */
export const ImageViewer = ({ src, alt, onClose }: ImageViewerProps) => {
  const { t } = useLanguage();
  const picture = useRef<HTMLImageElement>(null);
  const close = useEffectEvent(onClose);

  useLayoutEffect(() => {
    const stage = picture.current?.parentElement;
    return stage && picture.current ? enableZoomAndPan(stage, picture.current, () => close()) : undefined;
  }, []);

  return (
    <Modal
      className="image-viewer nodrag nopan nowheel"
      level="viewer"
      data-image-viewer=""
      aria-label={t("图片预览", "Image preview")}
      onClose={onClose}
    >
      <img ref={picture} src={src} alt={alt} draggable={false} />
    </Modal>
  );
};
