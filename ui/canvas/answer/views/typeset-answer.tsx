/*
 * Sets an answer's Markdown as React elements, as far as it has been parsed. The hook for the tree
 * redraws the component until the whole text is read, and an empty box below holds the place of
 * the rest. Links, footnotes, files and picture revisions reach the blocks through contexts, whose
 * values are memoised so that a redraw with the same parts does not disturb their readers.
 */
import { useId, useMemo, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { ResponseMediaItem } from "#engine/store/records/response-media.ts";
import { createImageRegistry, ImageRegistryContext } from "../generated/image-registry.ts";
import { imageRevisionStep } from "../generated/image-revisions.ts";
import type { ComputerText } from "../markdown-view.ts";
import { useRelatedImages } from "../media/use-related-images.tsx";
import type { AnswerTree } from "../parsing/answer-tree.ts";
import { parseMarkdown } from "../parsing/parse-markdown.ts";
import { CardPreviewContext, FilesContext, type References, ReferencesContext } from "./answer-context.ts";
import { runsOf } from "./block-runs.tsx";
import { blocksOf } from "./markdown-blocks.tsx";
import { FootnoteJump } from "./markdown-links.tsx";
import { useAnswerTree } from "./use-answer-tree.ts";

interface TypesetAnswerProps extends ComputerText {
  readonly media?: readonly ResponseMediaItem[] | undefined;
  readonly growing: boolean;
  readonly cardPreview: boolean;
}

/** Between the 25 of Chinese and the 50 of English in a narrow panel. */
const charactersPerLine = 32;

export const TypesetAnswer = ({ text, media, growing, cardPreview, nodeId, baseSource }: TypesetAnswerProps) => {
  // The unread length becomes a height in lines: 100 characters make four lines of 32, which is
  // 6.8em.
  const { blocks, links, footnotes, images, unreadLength, reading } = useAnswerTree(text, growing);
  const relatedImages = useRelatedImages(text, media, reading);
  // Keeps the ids of two answers on one page apart, as both may have a first footnote.
  const idPrefix = useId();
  const references = useMemo(() => ({ links, footnotes, idPrefix }), [links, footnotes, idPrefix]);
  // Without a node id there is no computer to ask, and the context holds null.
  const files = useMemo(
    () => (nodeId === undefined ? null : { nodeId, baseSource, ...revisionsOf({ images, links }) }),
    [nodeId, baseSource, images, links],
  );
  // React calls the function once, so the registry outlasts redraws while the answer grows.
  const [registry] = useState(createImageRegistry);

  return (
    <CardPreviewContext value={cardPreview}>
      <FilesContext value={files}>
        <ImageRegistryContext value={registry}>
          <ReferencesContext value={references}>
            {runsOf(blocks, relatedImages)}
            {unreadLength > 0 && (
              <div
                className="markdown-unread"
                style={{ height: `${Math.ceil(unreadLength / charactersPerLine) * 1.7}em` }}
              />
            )}
            {footnotes.length > 0 && <Footnotes footnotes={footnotes} idPrefix={idPrefix} />}
          </ReferencesContext>
        </ImageRegistryContext>
      </FilesContext>
    </CardPreviewContext>
  );
};

const revisionsOf = ({ images, links }: Pick<AnswerTree, "images" | "links">) =>
  imageRevisionStep(
    images.flatMap((node) => {
      // A picture written by reference has just an identifier, and its address stands in the
      // definitions.
      const target = "url" in node ? node : links.get(node.identifier);
      // While an answer grows, the definition may not have arrived yet; such a picture is left out
      // until it has.
      return target ? { node, url: target.url, title: target.title, alt: node.alt } : [];
    }),
  );

/** The parser's first run takes many times as long as any other, and should not fall on the opening of a card. */
export const prepareParser = (): void =>
  void parseMarkdown("# a\n\n- **b** `c` $d$ [e](f)\n\n|g|\n|-|\n|h|\n\n$$\ni\n$$\n");

/**
 * Numbers come from the position in the list: the second note is "note-2" and leads back to
 * "call-2".
 */
const Footnotes = ({ footnotes, idPrefix }: Omit<References, "links">) => {
  const { t } = useLanguage();
  return (
    <ol className="markdown-footnotes" aria-label={t("脚注", "Footnotes")}>
      {footnotes.map(({ identifier, children }, index) => (
        <li key={identifier} id={`${idPrefix}note-${index + 1}`} tabIndex={-1}>
          {blocksOf(children)}
          <FootnoteJump to={`${idPrefix}call-${index + 1}`} label={t("返回正文", "Back to the text")}>
            {"\u21a9\ufe0e"}
          </FootnoteJump>
        </li>
      ))}
    </ol>
  );
};
