/*
 * Renders a card's answer in small, by one of two routes. An answer with image markup goes through
 * the Markdown renderer, so that its pictures show; other answers become one plain paragraph of
 * shortened text. Where no text has arrived, a short phrase stands in for it, chosen by whether
 * the card is streaming, sending or done.
 */
import { translateNoticeLines } from "#engine/language/notice-lines.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { clipUnits } from "#engine/shared/clip-text.ts";
import { truncateText } from "#ui/shared/truncate-text.ts";
import type { Card } from "#ui/store/app-state.ts";
import { AnswerMarkdown } from "../../answer/answer-markdown.tsx";
import { limitCombiningMarks } from "../../answer/combining-marks.ts";
import { CompactionNoticeText } from "../../answer/compaction-notice-text.tsx";
import { fileCardId, isCodexCard, isCompactionNotice } from "../card-kinds.ts";
import { thinkingLabel } from "../card-labels.ts";
import { hasImageMarkup } from "./image-markup.ts";

interface AnswerPreviewProps {
  readonly card: Card;
  readonly resized: boolean;
  readonly streaming: boolean;
}

const excerptLength = 260;
/** Previews that are cut off below get no more text than the largest box of their kind can show. */
const boxLength = { natural: 3_000, resized: 12_000 };

export const AnswerPreview = ({ card, resized, streaming }: AnswerPreviewProps) => {
  const { language, t } = useLanguage();
  const answer = isCodexCard(card) ? translateNoticeLines(card.assistantMessage) : card.assistantMessage;
  const subdued = isCompactionNotice(card);

  if (hasImageMarkup(answer)) {
    return (
      <div className="turn-preview-rich">
        <AnswerMarkdown
          text={clipUnits(answer, boxLength[resized ? "resized" : "natural"])}
          nodeId={fileCardId(card)}
          subdued={subdued}
          cardPreview
        />
      </div>
    );
  }

  // A message still on its way takes precedence over thinking. With neither, this is false or
  // undefined, and a streaming card shows its cursor alone.
  const waitsFor =
    card.delivery?.state === "sending"
      ? t("等待电脑确认…", "Waiting for computer confirmation…")
      : card.thinkingEnabled && thinkingLabel(language, "placeholder");
  const standIn = streaming ? waitsFor : card.status === "done" && t("(空回复)", "(empty response)");
  const text = resized ? clipUnits(answer, boxLength.resized) : truncateText(answer, excerptLength, streaming);
  // The streaming test keeps an empty paragraph alive, because the cursor class sits on it.
  if (!text && !standIn && !streaming) return null;

  const classes = ["turn-preview", !text && "is-stand-in", subdued && "compaction-notice", streaming && "is-growing"];
  return (
    <div className={classes.filter(Boolean).join(" ")}>
      <p className={streaming ? "stream-cursor" : undefined}>
        {text ? <CompactionNoticeText text={limitCombiningMarks(text)} /> : standIn}
      </p>
    </div>
  );
};
