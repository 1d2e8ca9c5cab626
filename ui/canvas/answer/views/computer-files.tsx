import type { Image, ImageReference, Link, LinkReference } from "mdast";
import { type ReactNode, use } from "react";
import { isImagePath, resolveRelativeLink } from "#engine/remote/commands/local-paths.ts";
import { GeneratedFileLink } from "../files/generated-file-link.tsx";
import { GeneratedImage } from "../generated/generated-image.tsx";
import { PreviousImageToggle } from "../generated/previous-image-toggle.tsx";
import { type AnswerFiles, CardPreviewContext } from "./answer-context.ts";

interface ComputerLinkProps {
  readonly files: AnswerFiles;
  readonly url: string;
  readonly children: ReactNode;
}

/** A link to a file on the card's computer. In a card, one to a picture is its text: the picture has no room there. */
export const ComputerLink = ({ files, url, children }: ComputerLinkProps) => {
  const cardPreview = use(CardPreviewContext);
  const file = { nodeId: files.nodeId, source: pathOnComputer(url, files) };
  if (!isImagePath(file.source)) return <GeneratedFileLink {...file}>{children}</GeneratedFileLink>;
  return cardPreview ? children : <GeneratedImage {...file} alt="" linkLabel={children} />;
};

interface ComputerPictureProps {
  readonly files: AnswerFiles;
  readonly image: Image | ImageReference;
  readonly url: string;
}

/** A picture on the card's computer, unless the answer has shown it before. */
export const ComputerPicture = ({ files, image, url }: ComputerPictureProps) => {
  const cardPreview = use(CardPreviewContext);
  if (files.repeated.has(image)) return null;
  const source = pathOnComputer(url, files);
  const picture = (
    <GeneratedImage nodeId={files.nodeId} source={source} alt={image.alt ?? ""} cardPreview={cardPreview} />
  );
  return files.previous.has(image) ? <PreviousImageToggle>{picture}</PreviousImageToggle> : picture;
};

/** Whether the link stands around a picture of the computer. That can be pressed itself, and leaves nothing for the link. */
export const holdsComputerPicture = ({ children }: Link | LinkReference): boolean =>
  children.some((child) => child.type === "image" && !isWebAddress(child.url));

export const isWebAddress = (url: string): boolean => /^https?:/i.test(url);

/** The computer decodes what it is given, as for any link. A percent sign that encodes nothing would be in its way. */
const pathOnComputer = (url: string, { baseSource }: AnswerFiles): string =>
  resolveRelativeLink(url, baseSource).replace(/%(?![\da-f]{2})/gi, "%25");
