/*
 * Reads links that a computer sends and draws them as anchors that open in a new tab. The scheme
 * of an address is checked on drawing, not on reading, so a link that was read may still show
 * nothing.
 */
import { readRecord, readText } from "#engine/shared/read-data.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";

/** A page that a computer names. */
export interface PanelLink {
  readonly label: string;
  readonly url: string;
}

/**
 * Both fields are required; none is listed as optional.
 */
export const readPanelLink = readRecord<PanelLink>({ label: readText, url: readText }, {});

interface WebLinkProps {
  readonly url: string | undefined;
  readonly children: string;
  readonly className?: string | undefined;
  readonly onFollow?: () => void;
}

/** Nothing at all for an address that is no web page's: it could run something. */
export const WebLink = ({ url, children, className = "panel-link", onFollow }: WebLinkProps) =>
  url && /^https?:\/\//i.test(url) ? (
    <a className={className} href={url} target="_blank" rel="noreferrer" onClick={onFollow}>
      {children}
      <ActionIcon kind="external" />
    </a>
  ) : null;

interface PanelLinksProps extends Pick<WebLinkProps, "className"> {
  readonly links: readonly PanelLink[];
}

/**
 * The key joins label and address, so two labels for one page stay apart. An undefined class name
 * falls back to the default of `WebLink`.
 */
export const PanelLinks = ({ links, className }: PanelLinksProps) =>
  links.map(({ label, url }) => (
    <WebLink key={`${label} ${url}`} url={url} className={className}>
      {label}
    </WebLink>
  ));
