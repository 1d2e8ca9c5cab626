import { useId, useMemo } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { parseMarkdown } from "../parsing/parse-markdown.ts";
import { CardPreviewContext, type References, ReferencesContext } from "./answer-context.ts";
import { runsOf } from "./block-runs.tsx";
import { blocksOf } from "./markdown-blocks.tsx";
import { FootnoteJump } from "./markdown-links.tsx";
import { useAnswerTree } from "./use-answer-tree.ts";

interface TypesetAnswerProps {
  readonly text: string;
  readonly growing: boolean;
  readonly cardPreview: boolean;
}

/** Between the 25 of Chinese and the 50 of English in a narrow panel. */
const charactersPerLine = 32;

export const TypesetAnswer = ({ text, growing, cardPreview }: TypesetAnswerProps) => {
  const { blocks, links, footnotes, unreadLength } = useAnswerTree(text, growing);
  const idPrefix = useId();
  const references = useMemo(() => ({ links, footnotes, idPrefix }), [links, footnotes, idPrefix]);

  return (
    <CardPreviewContext value={cardPreview}>
      <ReferencesContext value={references}>
        {runsOf(blocks)}
        {unreadLength > 0 && (
          <div
            className="markdown-unread"
            style={{ height: `${Math.ceil(unreadLength / charactersPerLine) * 1.7}em` }}
          />
        )}
        {footnotes.length > 0 && <Footnotes footnotes={footnotes} idPrefix={idPrefix} />}
      </ReferencesContext>
    </CardPreviewContext>
  );
};

/** The parser's first run takes many times as long as any other, and should not fall on the opening of a card. */
export const prepareParser = (): void =>
  void parseMarkdown("# a\n\n- **b** `c` $d$ [e](f)\n\n|g|\n|-|\n|h|\n\n$$\ni\n$$\n");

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
