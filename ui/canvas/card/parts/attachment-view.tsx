/*
 * Shows an attachment as a chip that opens it when pressed. An image is loaded and shown in a
 * viewer on the page, while another file is handed to the host to open. Both kinds go through one
 * small state machine, from closed to opening and on to viewing, closed or failed. The exported
 * wrapper keys the chip by card and attachment, and the chip relies on this to fix its reference
 * and kind once, when it mounts.
 */
import { type ReactNode, useContext, useState } from "react";
import type { AttachmentReference, PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { CardAttachment } from "#engine/store/records/attachment-record.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { ImageViewer } from "../../answer/files/image-viewer.tsx";
import { keptFromCanvas } from "../../canvas-events.ts";
import { CardZoomContext } from "../card-zoom-context.ts";
import { memoryImageType, useAttachmentImage } from "./use-attachment-image.ts";
import "./attachment-view.css";

/**
 * `nodeId` tells the two sources apart: with it the attachment belongs to a card, and without it
 * the attachment is pending and is passed on whole.
 */
type AttachmentViewProps = {
  /** Stands in place of the name. */
  readonly children?: ReactNode;
  /** Shows an image in small before its name. */
  readonly thumbnail?: boolean;
  readonly className?: string;
} & (
  | { readonly nodeId: string; readonly attachment: CardAttachment }
  | { readonly nodeId?: undefined; readonly attachment: PendingAttachment }
);

/** An attachment of a card, or one that waits in the composer: a chip that opens it. Another attachment starts anew. */
export const AttachmentView = (props: AttachmentViewProps) => (
  <AttachmentChip key={`${props.nodeId}/${props.attachment.id}`} {...props} />
);

const AttachmentChip = (props: AttachmentViewProps) => {
  const { attachment, children, thumbnail = false, className = "" } = props;
  const { t } = useLanguage();
  // The context's default is "near", so a chip outside the board counts as seen from close by.
  const near = useContext(CardZoomContext) === "near";
  // Kept in state so that the hook below gets the same object at each render; `referenceOf` builds
  // a new one at every call.
  const [reference] = useState(() => referenceOf(props));
  // An attachment not marked as an image still counts as one if `memoryImageType` finds a type for
  // it.
  const [isImage] = useState(() => attachment.kind === "image" || memoryImageType(attachment) !== null);
  // The flag is true just for an image whose thumbnail is wanted and seen from near. In other
  // cases `open` asks for the picture when the chip is pressed.
  const image = useAttachmentImage(reference, isImage && thumbnail && near);
  const [state, setState] = useState<"closed" | "opening" | "viewing" | "failed">("closed");

  const open = async (): Promise<void> => {
    // The button is merely marked as disabled while it opens and still receives clicks, so
    // repeated ones are dropped here. After a failure a press is let through and tries again.
    if (state === "opening") return;
    setState("opening");
    try {
      await (isImage ? image.load() : api.attachment.open(reference));
      // A file opens outside this component, so its chip goes straight back to closed. An image
      // moves on to the viewer, which also needs `image.address` before it appears.
      setState(isImage ? "viewing" : "closed");
    } catch {
      setState("failed");
    }
  };

  // While it opens it is not really disabled, so that the viewer can give the focus back to it.
  return (
    <span className="attachment-view nodrag nopan" {...keptFromCanvas}>
      <button
        type="button"
        className={`attachment-chip ${className}`}
        aria-label={t(`打开附件 ${attachment.name}`, `Open attachment ${attachment.name}`)}
        aria-disabled={state === "opening" || undefined}
        title={t("打开附件", "Open attachment")}
        onClick={() => void open()}
      >
        {isImage && thumbnail ? (
          <Thumbnail address={image.address} />
        ) : (
          <ActionIcon kind={isImage ? "image" : "file"} />
        )}
        <span className="attachment-name">
          {state === "opening" ? t("正在打开…", "Opening…") : (children ?? attachment.name)}
        </span>
      </button>
      {state === "failed" && (
        <span className="attachment-failure" role="status">
          {t(...failureTexts[isImage ? "image" : "pending" in reference ? "pendingFile" : "cardFile"])}
        </span>
      )}
      {state === "viewing" && image.address && (
        <ImageViewer src={image.address} alt={attachment.name} onClose={() => setState("closed")} />
      )}
    </span>
  );
};

/**
 * Comparing with undefined lets TypeScript narrow the union, so each branch sees its own type of
 * attachment.
 */
const referenceOf = ({ nodeId, attachment }: AttachmentViewProps): AttachmentReference =>
  nodeId === undefined ? { pending: attachment } : { nodeId, attachmentId: attachment.id };

/**
 * Without an address a labelled placeholder takes the image's place. The picture itself has an
 * empty `alt`, since the button around it already names the attachment.
 */
const Thumbnail = ({ address }: { readonly address: string | null }) => {
  const { t } = useLanguage();
  return address ? (
    <img className="attachment-thumbnail" src={address} alt="" decoding="async" draggable={false} />
  ) : (
    <span className="attachment-thumbnail is-loading" role="img" aria-label={t("正在加载图片", "Loading image")} />
  );
};

/**
 * The choice asks for an image first, so a pending image gets the image text too. `satisfies`
 * keeps the three keys known and the entries tuples, which spreading them into `t` needs.
 */
const failureTexts = {
  image: [
    "图片还未同步完成，请稍后再点一次；若仍无法显示，请在发送图片的设备上打开 App 完成同步。",
    "The image is not available yet. Try again shortly; if it still does not appear, open the app on the device that sent it to finish syncing.",
  ],
  cardFile: [
    "请确认附件已同步到此设备，并已安装能打开此文件的应用，然后重试。",
    "Make sure the attachment has synced to this device and an app is installed that can open it, then try again.",
  ],
  pendingFile: [
    "请重新添加附件，并确认已安装能打开此文件的应用。",
    "Add the attachment again and make sure an app is installed that can open it.",
  ],
} satisfies Record<string, [chinese: string, english: string]>;
