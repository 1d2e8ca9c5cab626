import { useEffect, useEffectEvent, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { SearchField } from "#ui/shared/panel/search-field.tsx";

interface PanelSearchProps {
  readonly label: string;
  /** How long the user must have stopped typing. */
  readonly pauseMs: number;
  readonly onSearch: (query: string) => void;
}

/** Searches after the field has drawn what was typed, and never for what an input method has only half put together. */
export const PanelSearch = ({ label, pauseMs, onSearch }: PanelSearchProps) => {
  const { t } = useLanguage();
  const [text, setText] = useState("");
  const [isComposing, setComposing] = useState(false);
  const search = useEffectEvent(() => onSearch(text.trim()));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the text begins the pause anew
  useEffect(() => {
    if (isComposing) return undefined;
    const timer = setTimeout(() => search(), pauseMs);
    return () => clearTimeout(timer);
  }, [text, isComposing, pauseMs]);
  return (
    <SearchField
      aria-label={label}
      placeholder={t("搜索", "Search")}
      value={text}
      onChange={({ target }) => setText(target.value)}
      onCompositionStart={() => setComposing(true)}
      onCompositionEnd={() => setComposing(false)}
    />
  );
};
