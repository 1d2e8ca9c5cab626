/*
 * Shows one tick chip for the titles and one for each searchable text of a card. It holds no
 * state: the ticks come from `places`, and each click hands a complete new value to `onChange`.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { SearchPlaces } from "./search-canvases.ts";
import { type SearchableNodeField, searchableNodeFields } from "./search-snippet.ts";

interface SearchPlacePickerProps {
  readonly places: SearchPlaces;
  readonly onChange: (places: SearchPlaces) => void;
}

/** Which texts are searched. */
export const SearchPlacePicker = ({ places, onChange }: SearchPlacePickerProps) => {
  const { t } = useLanguage();
  const { titles, fields } = places;
  // Removes a field that is there and appends one that is not. With questions and reasoning
  // ticked, ticking answers puts it last; findNodeSnippet goes by the order of
  // searchableNodeFields, so the order of the clicks does not matter there.
  const toggle = (field: SearchableNodeField): void =>
    onChange({
      titles,
      fields: fields.includes(field) ? fields.filter((other) => other !== field) : [...fields, field],
    });
  return (
    <fieldset className="search-in" aria-label={t("搜索内容", "Search in")} aria-describedby="search-in-hint">
      <p>
        <b>{t("搜索内容", "Search in")}</b>
        <span id="search-in-hint">{t("不搜索工具或 Agent 调用记录", "Tool and agent call logs are excluded")}</span>
      </p>
      <TickChip
        label={t("搜索标题", "Search titles")}
        checked={titles}
        onToggle={() => onChange({ titles: !titles, fields })}
      >
        {t("标题", "Titles")}
      </TickChip>
      {searchableNodeFields.map((field) => (
        <TickChip
          key={field}
          label={t(...labels[field])}
          checked={fields.includes(field)}
          onToggle={() => toggle(field)}
        >
          {t(...names[field])}
        </TickChip>
      ))}
    </fieldset>
  );
};

/**
 * As a Record over the field type, a new searchable field fails to compile until both tables below
 * have texts for it.
 */
type FieldTexts = Readonly<Record<SearchableNodeField, readonly [chinese: string, english: string]>>;

const names: FieldTexts = {
  userMessage: ["提问", "Questions"],
  assistantMessage: ["回答", "Answers"],
  reasoningMessage: ["思考过程", "Reasoning"],
};

/**
 * Longer than the visible names, since they serve as tooltip and accessible name, where the
 * heading does not give the context.
 */
const labels: FieldTexts = {
  userMessage: ["搜索提问", "Search questions"],
  assistantMessage: ["搜索回答", "Search answers"],
  reasoningMessage: ["搜索思考过程", "Search reasoning"],
};

interface TickChipProps {
  readonly label: string;
  readonly checked: boolean;
  readonly onToggle: () => void;
  readonly children: string;
}

const TickChip = ({ label, checked, onToggle, children }: TickChipProps) => (
  <label className="tick-chip" title={label}>
    <input type="checkbox" aria-label={label} checked={checked} onChange={onToggle} />
    <ActionIcon kind="check" />
    <span>{children}</span>
  </label>
);
