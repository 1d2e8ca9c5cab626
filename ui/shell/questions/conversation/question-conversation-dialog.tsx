/*
 * Shows the chain of turns that ends at the card asking a question. The canvas's stored cards are
 * read through the engine and merged with the cards in the app store, and collectTurnPath picks
 * the chain out of both. Paging then works on that finished chain and reveals it from its end
 * towards its beginning. A failed read and a chain without its root lead to the same notice, whose
 * button reads the stored cards again. Every turn shown follows its own card in the store, so a
 * streaming answer goes on growing inside the dialog.
 */
import { useCallback, useLayoutEffect, useMemo, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { AnswerMarkdown } from "#ui/canvas/answer/answer-markdown.tsx";
import { fileCardId, isCompactionNotice } from "#ui/canvas/card/card-kinds.ts";
import { DetailQuestion } from "#ui/canvas/detail/blocks/detail-question.tsx";
import { shownReasoning } from "#ui/canvas/detail/blocks/reasoning-fold.ts";
import { useShownText } from "#ui/canvas/detail/blocks/use-shown-text.ts";
import { detailHistoryPage } from "#ui/canvas/detail/detail-history-page.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import type { Card, UserInputRequest } from "#ui/store/app-state.ts";
import { useAppStore, useCard } from "#ui/store/app-store.ts";
import { collectTurnPath } from "./turn-path.ts";
import "./question-conversation-dialog.css";

/**
 * A narrow part of the request is enough: the canvas to read, the card at which the path ends, and
 * the question texts for the title.
 */
interface QuestionConversationDialogProps {
  readonly request: Pick<UserInputRequest, "canvasId" | "nodeId" | "questions">;
  readonly onClose: () => void;
}

/** What was said before an agent asked, the newest page first. */
export const QuestionConversationDialog = ({ request, onClose }: QuestionConversationDialogProps) => {
  const { t } = useLanguage();
  const { canvasId, nodeId, questions } = request;
  const { stored, isLoading, hasFailed, load } = useStoredCards(canvasId);
  const nodes = useAppStore((state) => state.nodes);
  // Stored cards go into the map first and those of the interface after them. For an id in both,
  // the later entry wins, so a card held by the interface is preferred to its stored copy. An
  // empty path counts as incomplete too, because its missing first turn has no null parent.
  const { turns, incomplete } = useMemo(() => {
    const shown = [...nodes.values()].filter((card) => card.canvasId === canvasId);
    return collectTurnPath(new Map([...stored, ...shown].map((card) => [card.id, card])), nodeId);
  }, [stored, nodes, canvasId, nodeId]);

  // Counts pages from the newest end, so the turns already on view stay there when older ones are
  // added above them.
  const [pagesShown, setPagesShown] = useState(1);
  // Asked for the page count alone; which page to start from can be worked out only once that is
  // known.
  const { pageCount } = detailHistoryPage(turns, null);
  // With 20 turns in three pages, one page shown starts at page 2 and turn 16, two at page 1 and
  // turn 8, three at page 0 and turn 0, where the button for earlier turns goes away. The lower
  // bound of 0 holds when there are fewer pages than were asked for.
  const { start } = detailHistoryPage(turns, Math.max(0, pageCount - pagesShown));

  return (
    <Dialog
      className="question-conversation"
      title={
        <>
          {t("提问卡片的对话详情", "Conversation for this question")}
          <small>{questions.map(({ question }) => question).join(" / ")}</small>
        </>
      }
      closeLabel={t("关闭详情", "Close details")}
      closesByWord
      initialFocus=".panel-head > .button"
      onClose={onClose}
    >
      <div className="panel-body">
        <div>
          {isLoading && (
            <p className="panel-note" role="status">
              {t("正在加载对话…", "Loading conversation…")}
            </p>
          )}
          {!isLoading && (hasFailed || incomplete) && (
            <NoticeLine
              tone="red"
              button={
                <button type="button" className="button" onClick={load}>
                  {t("重试", "Retry")}
                </button>
              }
            >
              {t(
                "部分对话暂不可用，可能尚未同步或已删除。",
                "Some conversation history is unavailable; it may not have synced or may have been deleted.",
              )}
            </NoticeLine>
          )}
          {start > 0 && (
            <button
              type="button"
              className="button button-line earlier-turns"
              onClick={() => setPagesShown(pagesShown + 1)}
            >
              {t("显示更早的对话", "Show earlier conversation")}
            </button>
          )}
          {turns.slice(start).map((turn) => (
            <Turn key={turn.id} turn={turn} isAsking={turn.id === nodeId} />
          ))}
        </div>
      </div>
    </Dialog>
  );
};

/** The canvas's cards as they are stored, of which the interface may not have loaded all. */
const useStoredCards = (canvasId: string) => {
  const [stored, setStored] = useState<readonly Card[]>([]);
  const { busy, error, run } = useScopedRequest(canvasId);
  // Its identity changes with run and canvasId only. The effect below depends on it, so a function
  // made anew in every render would start a read after every render. The retry button calls this
  // same function.
  const load = useCallback(() => void run(() => api.node.tree(canvasId), setStored), [run, canvasId]);
  // A layout effect runs before the browser paints, so the read is under way before the first
  // frame is seen.
  useLayoutEffect(load, [load]);
  return { stored, isLoading: busy, hasFailed: error !== null, load };
};

/**
 * One exchange, headed by whether it is the asking card or an earlier one. The answer and the
 * reasoning are left out, headings included, while their text is empty.
 */
const Turn = ({ turn, isAsking }: { readonly turn: Card; readonly isAsking: boolean }) => {
  const { t } = useLanguage();
  // Its texts may still grow.
  const card = useCard(turn.id) ?? turn;
  // Both texts are taken from the live card, not from the turn in the path. The turn itself serves
  // when the store does not hold the card, as with one that was found only among the stored ones.
  const answer = useShownText(card, card.assistantMessage);
  const reasoning = useShownText(card, shownReasoning(card));
  const growing = card.status === "streaming";
  return (
    <section className="messages">
      <h3>{isAsking ? t("当前提问所属卡片", "Card asking this question") : t("此前对话", "Earlier conversation")}</h3>
      <h4>{t("你", "You")}</h4>
      <DetailQuestion card={card} isCurrent />
      {answer && (
        <>
          <h4>{t("助手", "Assistant")}</h4>
          <AnswerMarkdown
            text={answer}
            nodeId={fileCardId(card)}
            growing={growing}
            subdued={isCompactionNotice(card)}
          />
        </>
      )}
      {reasoning && (
        <details>
          <summary>{t("思考过程", "Reasoning")}</summary>
          <AnswerMarkdown text={reasoning} growing={growing} />
        </details>
      )}
    </section>
  );
};
