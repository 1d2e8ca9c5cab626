/*
 * Draws one picture of an answer, either in its place or behind a link. Both forms take the image,
 * its loading state and the ways to retry from useGeneratedImage, which starts loading as soon as
 * they are mounted, not at the press. While there is no image, the placeholder or the state text
 * stands in; once there is one, a press opens it in the ImageViewer. Each form keeps for itself
 * whether its viewer is open.
 */
import { type ReactNode, useRef, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { fileNameFromPath, isLocalFilePath } from "#engine/remote/commands/local-paths.ts";
import { keptFromCanvas } from "../../canvas-events.ts";
import { type ComputerFile, type FileMenuOpener, GeneratedFile } from "../files/generated-file.tsx";
import { ImageViewer } from "../files/image-viewer.tsx";
import { TextButton } from "../files/text-button.tsx";
import { useDuplicateImage } from "./image-registry.ts";
import { MissingPicture, PictureState } from "./missing-picture.tsx";
import { type GeneratedImageState, useGeneratedImage } from "./use-generated-image.ts";
import { useSteadyText } from "./use-steady-text.ts";
import "./generated-image.css";

interface PictureProps extends ComputerFile {
  readonly alt: string;
  /** Without the menu of a file. */
  readonly previewOnly?: boolean;
  /** The picture stands in a card on the canvas. */
  readonly cardPreview?: boolean;
}

interface GeneratedImageProps extends PictureProps {
  /** Shown in place of the picture, which then opens from it. */
  readonly linkLabel?: ReactNode;
}

/** A picture on the card's computer. A press shows it large. Another picture starts anew. */
export const GeneratedImage = ({ linkLabel, ...props }: GeneratedImageProps) => {
  // The hook reads the cache for its first state only when it mounts. Without the key, another
  // source in the same place would inherit the old image and its count of retries.
  const key = `${props.nodeId} ${props.source}`;
  return linkLabel ? (
    <PictureLink key={key} {...props}>
      {linkLabel}
    </PictureLink>
  ) : (
    <Picture key={key} {...props} />
  );
};

const Picture = ({ nodeId, source, alt, previewOnly = false, cardPreview = false }: PictureProps) => {
  const picture = useGeneratedImage(nodeId, source);
  const isDuplicate = useDuplicateImage(picture.image);
  const [isOpen, setOpen] = useState(false);
  const block = useRef<HTMLSpanElement>(null);
  useSteadyText(block);
  // This comes after the hooks, which must run in every render. The hidden picture stays mounted
  // and registered, so it appears when the one before it goes away.
  if (isDuplicate) return null;

  const name = alt || fileNameFromPath(source);
  // Without a file there is neither the GeneratedFile around the button nor an opener, and the
  // viewer gets no file either.
  const file = previewOnly || !isLocalFilePath(source) ? undefined : { nodeId, source };
  const button = (opener?: FileMenuOpener) => (
    <PictureButton picture={picture} alt={alt} opener={opener} onOpen={() => setOpen(true)} />
  );
  // The viewer needs both the press and an image. If the image is refused, the viewer disappears
  // but isOpen stays set, so it returns with the next load that succeeds.
  return (
    <span ref={block} className="generated-picture nodrag" {...keptFromCanvas}>
      {picture.image === null ? (
        <MissingPicture picture={picture} name={name} cardPreview={cardPreview} />
      ) : file ? (
        <GeneratedFile {...file} opensAtPointer>
          {button}
        </GeneratedFile>
      ) : (
        button()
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
  readonly opener: FileMenuOpener | undefined;
  readonly onOpen: () => void;
}

/**
 * The opener's attributes are spread before the button's own, so className, title and onClick here
 * win over any of the same name. An image that cannot be drawn is reported through refuse, which
 * takes it out of the cache and so leads to another try.
 */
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
      <img src={picture.image ?? undefined} alt={alt} draggable={false} onError={picture.refuse} />
    </button>
  );
};

/** Who asks for a picture that is not there is told why. */
const PictureLink = ({ nodeId, source, alt, children }: PictureProps & { readonly children: ReactNode }) => {
  const { t } = useLanguage();
  const picture = useGeneratedImage(nodeId, source);
  // A press without an image leads to "asked", which shows the state text only until the image
  // arrives. The viewer does not open by itself then; it takes a second press.
  const [state, setState] = useState<"closed" | "asked" | "open">("closed");
  const name = alt || fileNameFromPath(source);
  return (
    <span className="generated-file nodrag" {...keptFromCanvas}>
      <TextButton
        title={t("打开图片预览", "Open image preview")}
        busy={picture.image === null}
        onPress={() => setState(picture.image === null ? "asked" : "open")}
      >
        {children}
      </TextButton>
      {state === "asked" && picture.image === null && (
        <>
          {" "}
          <PictureState picture={picture} name={name} />
        </>
      )}
      {state === "open" && picture.image !== null && (
        <ImageViewer src={picture.image} alt={name} file={{ nodeId, source }} onClose={() => setState("closed")} />
      )}
    </span>
  );
};
