import { useEffect, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AppState, Card } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";

interface AnswerNews {
  readonly nodeId: string;
  readonly state: Card["status"];
}

/** Tells screen readers that an answer is being written on the open canvas, and that it is there. Its text stays silent. */
export const AnswerStatus = () => {
  const { t } = useLanguage();
  const [news, setNews] = useState<AnswerNews | null>(null);
  useEffect(
    () =>
      appStore.subscribe((state, before) => {
        const latest = answerNews(state, before);
        if (latest) setNews(latest);
      }),
    [],
  );
  return (
    <p className="visually-hidden" role="status">
      {/* The end of a second answer is news too, though the words are the same. */}
      {news && <span key={news.state === "streaming" ? "" : news.nodeId}>{t(...stateTexts[news.state])}</span>}
    </p>
  );
};

const stateTexts: Readonly<Record<Card["status"], readonly [chinese: string, english: string]>> = {
  streaming: ["生成中", "Generating"],
  done: ["回答已完成", "Your reply is ready"],
  error: ["出错", "Error"],
  cancelled: ["已取消", "Cancelled"],
};

type CanvasCards = Pick<AppState, "nodes" | "currentCanvasId">;

/** What has begun or ended between two states, if anything. */
export const answerNews = (state: CanvasCards, before: CanvasCards): AnswerNews | undefined => {
  if (state.nodes === before.nodes || state.currentCanvasId !== before.currentCanvasId) return undefined;
  for (const [nodeId, card] of state.nodes) {
    const earlier = before.nodes.get(nodeId);
    if (card === earlier) continue;
    const [isWritten, wasWritten] = [isBeingWritten(card), earlier !== undefined && isBeingWritten(earlier)];
    if (isWritten !== wasWritten && (isWritten || card.status !== "streaming")) return { nodeId, state: card.status };
  }
  return undefined;
};

/** A message on its way to a computer tells of itself. */
const isBeingWritten = ({ status, delivery }: Card): boolean =>
  status === "streaming" && (!delivery || delivery.state === "sent");
