import { type ComponentProps, useEffectEvent, useLayoutEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { Modal } from "#ui/shared/dialog/modal.tsx";
import { type ComputerFile, GeneratedFile } from "./generated-file.tsx";
import { enableZoomAndPan } from "./image-gestures.ts";
import "./image-viewer.css";

interface ImageViewerProps {
  readonly src: string;
  readonly alt: string;
  readonly onClose: () => void;
  /** Where the picture lies on a card's computer: then it has the menu of a file. */
  readonly file?: ComputerFile | undefined;
}

/** A picture over the whole screen, to zoom and pan. A tap, Escape and the back button close it. */
export const ImageViewer = ({ src, alt, onClose, file }: ImageViewerProps) => {
  const { t } = useLanguage();
  const picture = { src, alt, onTap: onClose };
  return (
    <Modal
      className="image-viewer nodrag nopan nowheel"
      level="viewer"
      data-image-viewer=""
      aria-label={t("图片预览", "Image preview")}
      initialFocus=".image-stage"
      onClose={onClose}
    >
      {file ? (
        <GeneratedFile {...file} opensAtPointer>
          {/* A click that finds the menu open is the end of the press that opened it. */}
          {(opener) => <Stage {...opener} {...picture} onTap={() => opener["aria-expanded"] || onClose()} />}
        </GeneratedFile>
      ) : (
        <Stage {...picture} />
      )}
    </Modal>
  );
};

interface StageProps extends ComponentProps<"div"> {
  readonly src: string;
  readonly alt: string;
  /** A press that neither zoomed nor panned. */
  readonly onTap: () => void;
}

const Stage = ({ src, alt, onTap, ...attributes }: StageProps) => {
  const picture = useRef<HTMLImageElement>(null);
  const tap = useEffectEvent(onTap);
  useLayoutEffect(() => {
    const stage = picture.current?.parentElement;
    return stage && picture.current ? enableZoomAndPan(stage, picture.current, () => tap()) : undefined;
  }, []);
  return (
    <div className="image-stage" tabIndex={-1} {...attributes}>
      <img ref={picture} src={src} alt={alt} draggable={false} />
    </div>
  );
};
