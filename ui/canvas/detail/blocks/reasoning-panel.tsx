/*
 * Shows a model's reasoning behind a button that folds it. The outer component decides whether the
 * card has such a block; the inner one keeps the fold in its state and copies it to the panel's
 * memory, from which a rebuilt block starts again. The full text is read only in the part that
 * exists while the fold is open.
 */
import { useEffect, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useAppStore, useCard, useOfCard } from "#ui/store/app-store.ts";
import { hasReasoning } from "#ui/store/card-choice.ts";
import { AnswerMarkdown } from "../../answer/answer-markdown.tsx";
import { isClaudeCodeCard } from "../../card/card-kinds.ts";
import { thinkingLabel } from "../../card/card-labels.ts";
import type { CardFacts } from "../card-selectors.ts";
import { firstFold, foldAfter, type ReasoningMemory, shownReasoning, toggledFold } from "./reasoning-fold.ts";
import { useShownText } from "./use-shown-text.ts";
import "./reasoning-panel.css";

interface ReasoningPanelProps {
  readonly card: CardFacts;
  readonly memory: ReasoningMemory;
}

/** What the model thought before it answered, behind one line that unfolds. */
export const ReasoningPanel = ({ card, memory }: ReasoningPanelProps) => {
  // The selector yields a boolean, so growing reasoning does not render this component for each
  // new piece.
  const thinks = useAppStore(({ nodes }) => {
    const whole = nodes.get(card.id);
    return whole !== undefined && hasReasoning(whole);
  });
  // Until the message has arrived there is nobody to think.
  const hasArrived = !card.delivery || card.delivery.state === "sent";
  // A Claude Code card has the block even without reasoning, and then says that none was returned.
  return hasArrived && (thinks || isClaudeCodeCard(card)) && <Reasoning card={card} memory={memory} />;
};

const Reasoning = ({ card, memory }: ReasoningPanelProps) => {
  const { t, language } = useLanguage();
  const isStreaming = card.status === "streaming";
  // The cleaned text is tested, so reasoning made of marker lines alone counts as empty.
  const hasText = useOfCard(card.id, (whole) => shownReasoning(whole) !== "");
  // Thinking ends with the first piece of the answer, not with the end of the stream.
  const isThinking = useAppStore(({ nodes }) => isStreaming && !nodes.get(card.id)?.assistantMessage);

  const state = { isStreaming, hasText, isClaudeCode: isClaudeCodeCard(card) };
  // The remembered fold wins over a first one. The function runs only when the block is mounted.
  const [kept, keep] = useState(() => memory.get(card.id) ?? firstFold(state));
  const fold = foldAfter(kept, state);
  // React allows this update during a render because it settles: foldAfter sets hadReasoning, and
  // the next pass gets the same object back.
  if (fold !== kept) keep(fold);
  // Map.set returns the map, and void hides it, since an effect may return only a cleanup
  // function.
  useEffect(() => void memory.set(card.id, fold), [memory, card.id, fold]);

  return (
    <div className="reasoning">
      <button
        type="button"
        aria-expanded={fold.open}
        title={t(
          "这里仅显示模型服务商返回的思考内容，可能是摘要而非完整内部推理",
          "This shows reasoning content returned by the model provider; it may be a summary rather than the full internal reasoning",
        )}
        onClick={() => keep(toggledFold(fold))}
      >
        {isThinking ? (
          <span className="detail-state" data-tone="violet">
            <i className="pulse" />
            {thinkingLabel(language, "detail")}
          </span>
        ) : (
          t("模型返回的思考内容", "Reasoning returned by model")
        )}
        <ActionIcon kind={fold.open ? "chevron-up" : "chevron-down"} />
      </button>
      {fold.open && <div>{hasText ? <ReasoningText card={card} /> : <NoReasoning isStreaming={isStreaming} />}</div>}
    </div>
  );
};

const ReasoningText = ({ card }: { readonly card: CardFacts }) => {
  const { t } = useLanguage();
  const text = useShownText(card, shownReasoning(useCard(card.id)));
  return (
    <>
      <AnswerMarkdown text={text} />
      <p className="reasoning-note">
        {t(
          "由模型服务商返回，可能是摘要而非完整内部推理",
          "Returned by the model provider; this may be a summary rather than the full internal reasoning",
        )}
      </p>
    </>
  );
};

/**
 * The same emptiness means waiting during the stream and a final result after it.
 */
const NoReasoning = ({ isStreaming }: { readonly isStreaming: boolean }) => {
  const { t } = useLanguage();
  return isStreaming
    ? t("正在等待模型返回可显示的思考内容…", "Waiting for visible reasoning from the model…")
    : t("模型没有返回可显示的思考内容。", "The model did not return visible reasoning.");
};
