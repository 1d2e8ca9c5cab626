import type { Image, ImageReference, Link, LinkReference, Resource } from "mdast";
import { type MouseEvent, type ReactNode, use } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { isLocalFilePath } from "#engine/remote/commands/local-paths.ts";
import { normalizePublicHttpsUrl, parseUrl } from "#engine/shared/public-urls.ts";
import { CardPreviewContext, FilesContext, ReferencesContext } from "./answer-context.ts";
import { ComputerLink, ComputerPicture, holdsComputerPicture, isWebAddress } from "./computer-files.tsx";

interface MarkdownLinkProps {
  readonly link: Link | LinkReference;
  readonly children: ReactNode;
}

/** A link that could run something, or leads nowhere, is its text alone. */
export const MarkdownLink = ({ link, children }: MarkdownLinkProps) => {
  const target = useTarget(link);
  const files = use(FilesContext);
  if (files && holdsComputerPicture(link)) return children;
  if (files && target && isLocalFilePath(target.url)) {
    return (
      <ComputerLink files={files} url={target.url}>
        {children}
      </ComputerLink>
    );
  }
  const href = target && outwardAddress(target.url);
  if (!href) return children;
  return (
    <OutwardLink href={href} title={target.title ?? undefined}>
      {children}
    </OutwardLink>
  );
};

interface MarkdownImageProps {
  readonly image: Image | ImageReference;
  readonly inLink: boolean;
}

/**
 * A picture of the card's computer is shown. One from the web is never loaded: its address could carry the conversation to
 * a stranger. The reader may follow it.
 */
export const MarkdownImage = ({ image, inLink }: MarkdownImageProps) => {
  const { t } = useLanguage();
  const target = useTarget(image);
  const files = use(FilesContext);
  if (files && target && !isWebAddress(target.url)) {
    return <ComputerPicture files={files} image={image} url={target.url} />;
  }
  const url = normalizePublicHttpsUrl(target?.url);
  const label = image.alt?.trim() || t("模型提供的媒体链接", "Model-provided media link");
  if (!url) {
    return <span className="markdown-media-blocked">{t("已拦截不安全的媒体链接", "Unsafe media link blocked")}</span>;
  }
  return inLink ? (
    label
  ) : (
    <OutwardLink href={url} className="markdown-media-link">
      {label}
    </OutwardLink>
  );
};

export const FootnoteCall = ({ identifier }: { readonly identifier: string }) => {
  const { t } = useLanguage();
  const { footnotes, idPrefix } = use(ReferencesContext);
  const number = footnotes.findIndex((footnote) => footnote.identifier === identifier) + 1;
  if (number === 0) return `[^${identifier}]`;
  return (
    <sup data-footnote-call={`${idPrefix}call-${number}`} tabIndex={-1}>
      <FootnoteJump to={`${idPrefix}note-${number}`} label={t(`脚注 ${number}`, `Footnote ${number}`)}>
        {number}
      </FootnoteJump>
    </sup>
  );
};

interface FootnoteJumpProps {
  /** The id of a footnote, or the mark of its calls. */
  readonly to: string;
  readonly label: string;
  readonly children: ReactNode;
}

/** Moves the focus, and with it the view, without touching the page's address. In a card there is nowhere to go. */
export const FootnoteJump = ({ to, label, children }: FootnoteJumpProps) => {
  if (use(CardPreviewContext)) return children;
  const jump = (event: MouseEvent): void => {
    event.preventDefault();
    document.querySelector<HTMLElement>(`[id="${to}"], [data-footnote-call="${to}"]`)?.focus();
  };
  return (
    <a className="markdown-footnote-jump" href={`#${to}`} aria-label={label} onClick={jump}>
      {children}
    </a>
  );
};

const useTarget = (node: Link | LinkReference | Image | ImageReference): Resource | undefined =>
  "url" in node ? node : use(ReferencesContext).links.get(node.identifier);

const longestAddress = 8_192;

/**
 * Only what leads out of the app. A path, or the page's own address, would be loaded in the app's place, where the
 * phone also serves its files, and with all of the app's rights.
 */
const outwardAddress = (written: string): string | null => {
  const url = written.length <= longestAddress ? parseUrl(written) : null;
  return url && /^(?:https?|ircs?|mailto|xmpp):$/.test(url.protocol) && url.host !== location.host ? url.href : null;
};

interface OutwardLinkProps {
  readonly href: string;
  readonly title?: string | undefined;
  readonly className?: string;
  readonly children: ReactNode;
}

const OutwardLink = ({ href, className, ...link }: OutwardLinkProps) => {
  const inCard = use(CardPreviewContext);
  // A click that is kept from the card does not reach the shell either, which leads links out of the app.
  const openAlone = (event: MouseEvent<HTMLAnchorElement>): void => {
    event.preventDefault();
    event.stopPropagation();
    window.open(event.currentTarget.href, "_blank", "noopener,noreferrer");
  };
  return (
    <a
      {...link}
      href={href}
      className={inCard ? `${className ?? ""} nodrag nopan` : className}
      target="_blank"
      rel="noopener noreferrer"
      onClick={inCard ? openAlone : undefined}
    />
  );
};
