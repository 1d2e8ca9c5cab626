/*
 * Shows one picture of an answer as a figure that is a button waiting for a tap, the picture
 * itself within a link to its source page, or a plain link to that page once loading has failed.
 * The item and the policy decide whether the button comes first. The tap is remembered by the
 * figure and the failure by the picture, and nothing here takes either back as long as its
 * component stays mounted.
 */
import { type ReactNode, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { ResponseMediaItem } from "#engine/store/records/response-media.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { type MediaPolicy, waitsForTap } from "./media-policy.ts";

interface RelatedImageProps {
  readonly item: ResponseMediaItem;
  readonly policy: MediaPolicy;
}

/** A picture that leads to its page, with its author and licence below. Loaded or not, it takes the same room. */
export const RelatedImage = ({ item, policy }: RelatedImageProps) => {
  // Held above both views, since the button that sets it is unmounted by the change. A tapped
  // picture stays when the policy turns stricter later, while one that was never tapped gives way
  // to the button.
  const [isWanted, setWanted] = useState(false);
  return (
    <figure>
      {isWanted || !waitsForTap(item, policy) ? (
        <Picture item={item} />
      ) : (
        <WaitingPicture kind={item.kind} onPress={() => setWanted(true)} />
      )}
      {item.title && <figcaption>{item.title}</figcaption>}
    </figure>
  );
};

const Picture = ({ item }: Pick<RelatedImageProps, "item">) => {
  const { t } = useLanguage();
  // Lives only as long as this component: a picture that is mounted anew tries to load again.
  const [hasFailed, setFailed] = useState(false);
  const label = item.alt ?? item.title ?? t("回复图片", "Response image");
  if (hasFailed) {
    return (
      <SourceLink item={item} className="response-media-placeholder">
        <ActionIcon kind="external" />
        {t("图片加载失败，打开来源", "Image failed to load; open source")}
      </SourceLink>
    );
  }
  return (
    <SourceLink
      item={item}
      className="related-picture"
      label={t(`打开图片来源：${label}`, `Open image source: ${label}`)}
    >
      <img
        src={item.url}
        alt={label}
        title={item.title}
        loading="lazy"
        decoding="async"
        crossOrigin="anonymous"
        referrerPolicy="origin"
        onError={() => setFailed(true)}
      />
      {item.kind === "gif" && <span className="media-kind">GIF</span>}
    </SourceLink>
  );
};

interface SourceLinkProps extends Pick<RelatedImageProps, "item"> {
  readonly className: string;
  readonly label?: string;
  readonly children: ReactNode;
}

/**
 * Without a label the attribute is left out, and the link is named by its visible words, as after
 * a failed load.
 */
const SourceLink = ({ item, className, label, children }: SourceLinkProps) => (
  <a className={className} href={item.sourceUrl} aria-label={label} target="_blank" rel="noopener noreferrer">
    {children}
  </a>
);

interface WaitingPictureProps extends Pick<ResponseMediaItem, "kind"> {
  readonly onPress: () => void;
}

/**
 * The badge is hidden from screen readers because the words of the button already tell a GIF from
 * another picture.
 */
const WaitingPicture = ({ kind, onPress }: WaitingPictureProps) => {
  const { t } = useLanguage();
  return (
    <button type="button" className="response-media-placeholder" onClick={onPress}>
      <span className="media-kind" aria-hidden="true">
        {kind === "gif" ? "GIF" : "IMG"}
      </span>
      {kind === "gif" ? t("点击加载并播放 GIF", "Tap to load and play GIF") : t("点击加载图片", "Tap to load image")}
    </button>
  );
};
