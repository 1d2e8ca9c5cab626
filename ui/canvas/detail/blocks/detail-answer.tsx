/*
 * Draws a card's answer as Markdown. The text is read from the store by card id and the rest comes
 * from the facts passed in, so the memo can skip a parent's render while new text still arrives.
 */
import { memo, useMemo } from "react";
import { withCutCodeOpened } from "#engine/remote/devices/cut-text.ts";
import { responseMediaFromSources } from "#engine/store/records/response-media.ts";
import { useCard } from "#ui/store/app-store.ts";
import { AnswerMarkdown } from "../../answer/answer-markdown.tsx";
import { fileCardId, isCompactionNotice } from "../../card/card-kinds.ts";
import type { CardFacts } from "../card-selectors.ts";
import { useShownText } from "./use-shown-text.ts";

/** The one block that renders for every piece of a growing answer. */
export const DetailAnswer = memo(({ card }: { readonly card: CardFacts }) => {
  const assistantMessage = useCard(card.id)?.assistantMessage ?? "";
  const text = withCutCodeOpened(useShownText(card, assistantMessage));
  // The text changes far more often than the sources, so the media list is kept until they change.
  const media = useMemo(() => responseMediaFromSources(card.sources), [card.sources]);
  return (
    <AnswerMarkdown
      text={text}
      media={media}
      nodeId={fileCardId(card)}
      growing={card.status === "streaming"}
      subdued={isCompactionNotice({ ...card, assistantMessage })}
    />
  );
});
