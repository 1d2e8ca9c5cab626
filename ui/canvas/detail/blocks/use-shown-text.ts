import { translateNoticeLines } from "#engine/language/notice-lines.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { Card } from "#ui/store/app-state.ts";
import { isCodexCard } from "../../card/card-kinds.ts";

/** One of a card's texts as it is shown: Codex writes notices of its own into them, which follow the language. */
export const useShownText = (card: Pick<Card, "providerId">, text: string): string => {
  useLanguage();
  return isCodexCard(card) ? translateNoticeLines(text) : text;
};
