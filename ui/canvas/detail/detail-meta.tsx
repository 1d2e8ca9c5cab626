import { useLanguage } from "#engine/language/use-language.ts";
import { providerDisplayName } from "#engine/models/providers/managed-providers.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { formatRelativeTime, formatTokenUsage } from "#ui/shared/text-formats.ts";
import { useMinutes } from "#ui/shared/use-minutes.ts";
import type { Provider } from "#ui/store/app-state.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { isClaudeCodeCard, isCodexCard } from "../card/card-kinds.ts";
import { cardModelLabel } from "../card/card-labels.ts";
import { ImageSearchMark } from "./blocks/image-search-status.tsx";
import { type CardFacts, useCardFacts } from "./card-selectors.ts";
import { keepHeight } from "./keep-height.ts";
import "./detail-header.css";

/** The small print of the shown card: who answered, when, and for how many tokens. */
export const DetailMeta = ({ nodeId }: { readonly nodeId: string }) => {
  const { t, language } = useLanguage();
  const card = useCardFacts(nodeId);
  const providers = useAppStore((state) => state.providers);
  const now = useMinutes();
  if (!card) return null;
  const model = cardModelLabel(card, language);
  const engine = engineLabel(card, providers, language);
  const tokens = formatTokenUsage(card.usage);
  return (
    // It says more for the moment that pictures are looked for.
    <p ref={keepHeight} key={nodeId} className="detail-meta">
      {model && <b>{model}</b>}
      <ImageSearchMark nodeId={nodeId} />
      {engine && <span>{engine}</span>}
      <span>{formatRelativeTime(card.createdAt, now)}</span>
      {tokens && <span>{tokens}</span>}
      {!tokens && card.status === "streaming" && <span className="to-come">{formatTokenUsage(ampleUsage)}</span>}
      {card.status === "cancelled" && <span className="detail-cancelled">{t("已取消", "Cancelled")}</span>}
    </p>
  );
};

/** Its room is kept while the answer comes in: a line more at its end would push the text down. */
const ampleUsage = { inputTokens: 99_999, outputTokens: 9_999 };

const engineLabel = (card: CardFacts, providers: readonly Provider[], language: Language): string | undefined => {
  if (isCodexCard(card)) return "Codex Agent";
  if (isClaudeCodeCard(card)) return "Claude Code";
  const provider = providers.find(({ id }) => id === card.providerId);
  return provider && providerDisplayName(provider, language === "en");
};
