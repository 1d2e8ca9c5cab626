/*
 * Reads the token counts of the selected card from the app store and turns them into labelled rows
 * in the user's language.
 */
import { useShallow } from "zustand/react/shallow";
import { useLanguage } from "#engine/language/use-language.ts";
import type { StatusRow } from "#ui/agent/dialogs/status-dialog.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { selectedCard } from "../../draft/canvas-facts.ts";

/** What the selected card has used, for the end of the status dialog. */
export const useTokenRows = (): readonly StatusRow[] => {
  const { t } = useLanguage();
  // The selector builds a new array on each run. useShallow compares its entries, so an unchanged
  // count causes no new render.
  const [input, output, total] = useAppStore(
    useShallow((state) => {
      // With no card selected, or none used yet, all three values are undefined and the rows are
      // still returned.
      const usage = selectedCard(state)?.usage;
      return [usage?.inputTokens, usage?.outputTokens, usage?.totalTokens];
    }),
  );
  return [
    { label: t("输入 Token", "Input tokens"), value: input },
    { label: t("输出 Token", "Output tokens"), value: output },
    { label: t("总 Token", "Total tokens"), value: total },
  ];
};
