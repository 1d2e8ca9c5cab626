import { type ReactNode, useState } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { fileNameFromPath, isLocalFilePath } from "#engine/remote/commands/local-paths.ts";
import { keptFromCanvas } from "../../canvas-events.ts";
import { type ComputerFile, type FileMenuOpener, GeneratedFile } from "../files/generated-file.tsx";
import { ImageViewer } from "../files/image-viewer.tsx";
import { TextButton } from "../files/text-button.tsx";
import { useDuplicateImage } from "./image-registry.ts";
import { type GeneratedImageState, useGeneratedImage } from "./use-generated-image.ts";
import "./generated-image.css";

interface GeneratedImageProps extends ComputerFile {
  readonly alt: string;
  /** Without the menu of a file. */
  readonly previewOnly?: boolean;
  /** The picture stands in a card on the canvas. */
  readonly cardPreview?: boolean;
  /** Shown in place of the picture, which then opens from it. */
  readonly linkLabel?: ReactNode;
}

/** A picture on the card's computer. A press shows it large. Another picture starts anew. */
export const GeneratedImage = (props: GeneratedImageProps) => (
  <Picture key={`${props.nodeId} ${props.source}`} {...props} />
);

const Picture = ({ nodeId, source, alt, previewOnly = false, cardPreview = false, linkLabel }: GeneratedImageProps) => {
  const picture = useGeneratedImage(nodeId, source);
  const isDuplicate = useDuplicateImage(linkLabel ? null : picture.image);
  const [isOpen, setOpen] = useState(false);
  if (isDuplicate) return null;
  const name = alt || fileNameFromPath(source);
  const file = previewOnly || !isLocalFilePath(source) ? undefined : { nodeId, source };
  const open = (): void => setOpen(true);
  return (
    <span className="generated-file nodrag" {...keptFromCanvas}>
      {linkLabel ? (
        <PictureLink picture={picture} name={name} isAsked={isOpen} onOpen={open}>
          {linkLabel}
        </PictureLink>
      ) : picture.image === null ? (
        <MissingPicture picture={picture} name={name} cardPreview={cardPreview} />
      ) : file ? (
        <GeneratedFile {...file} opensAtPointer>
          {(opener) => <PictureButton picture={picture} alt={alt} opener={opener} onOpen={open} />}
        </GeneratedFile>
      ) : (
        <PictureButton picture={picture} alt={alt} onOpen={open} />
      )}
      {isOpen && picture.image !== null && (
        <ImageViewer src={picture.image} alt={name} file={file} onClose={() => setOpen(false)} />
      )}
    </span>
  );
};

interface PictureButtonProps {
  readonly picture: GeneratedImageState;
  readonly alt: string;
  readonly opener?: FileMenuOpener;
  readonly onOpen: () => void;
}

const PictureButton = ({ picture, alt, opener, onOpen }: PictureButtonProps) => {
  const { t } = useLanguage();
  return (
    <button
      type="button"
      {...opener}
      className="generated-image"
      aria-label={t("放大图片", "Enlarge image")}
      title={
        opener
          ? t("轻点放大，长按或右键显示文件操作", "Tap to enlarge, hold or right-click for file actions")
          : t("轻点放大", "Tap to enlarge")
      }
      onClick={onOpen}
    >
      <img
        src={picture.image ?? undefined}
        alt={alt}
        draggable={false}
        onLoad={picture.shown}
        onError={picture.broken}
      />
    </button>
  );
};

interface MissingPictureProps {
  readonly picture: GeneratedImageState;
  readonly name: string;
  readonly cardPreview: boolean;
}

const MissingPicture = ({ picture, name, cardPreview }: MissingPictureProps) => {
  const { t } = useLanguage();
  if (!cardPreview) {
    return (
      <span className="generated-image is-missing">
        <PictureState picture={picture} name={name} />
      </span>
    );
  }
  return picture.isLoading ? (
    <span
      className="generated-image is-missing is-loading"
      role="img"
      aria-label={t("正在加载图片", "Loading image")}
    />
  ) : (
    <span className="generated-image is-missing">{name}</span>
  );
};

const PictureState = ({ picture, name }: Omit<MissingPictureProps, "cardPreview">) => {
  const { t } = useLanguage();
  return (
    <span className="picture-state">
      {name} ·{" "}
      {picture.isLoading ? (
        t("正在加载图片…", "Loading image…")
      ) : (
        <>
          {picture.failure !== null && `${translateError(picture.failure)} · `}
          <button type="button" onClick={picture.retry}>
            {t("图片暂未加载，点击重试", "Image unavailable · Retry")}
          </button>
        </>
      )}
    </span>
  );
};

interface PictureLinkProps {
  readonly picture: GeneratedImageState;
  readonly name: string;
  /** Whether somebody wants to see it: then it is told why it does not show. */
  readonly isAsked: boolean;
  readonly onOpen: () => void;
  readonly children: ReactNode;
}

const PictureLink = ({ picture, name, isAsked, onOpen, children }: PictureLinkProps) => {
  const { t } = useLanguage();
  return (
    <>
      <TextButton title={t("打开图片预览", "Open image preview")} busy={picture.image === null} onPress={onOpen}>
        {children}
      </TextButton>{" "}
      {isAsked && picture.image === null && <PictureState picture={picture} name={name} />}
    </>
  );
};
