import { type MouseEvent, useLayoutEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { CommandRow } from "../command-row.tsx";
import { attachCommandHelp } from "../help/command-help.ts";
import type { SlashCommand } from "../slash-command.ts";
import "#ui/shared/panel/rows.css";
import "#ui/shared/panel/suggestions.css";
import "./slash-menu.css";

interface SlashMenuProps {
  readonly id: string;
  readonly engine: AgentEngine;
  readonly entries: readonly SlashCommand[];
  readonly highlight: number;
  /** The name of the command of which all is shown. */
  readonly unfolded: string | null;
  readonly onUnfold: (name: string | null) => void;
  readonly onPick: (command: SlashCommand) => void;
}

/** The commands that the draft may become, right above the field. */
export const SlashMenu = ({ id, engine, entries, highlight, unfolded, onUnfold, onPick }: SlashMenuProps) => {
  const { t } = useLanguage();
  const rows = useRef<HTMLDivElement>(null);

  const highlighted = entries[highlight]?.name;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another entry stands elsewhere
  useLayoutEffect(() => {
    rows.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
  }, [highlighted]);
  // The composer is as high as it may be, and scrolls. What is being written stays in sight.
  useLayoutEffect(() => {
    const card = rows.current?.closest(".composer-card");
    if (!card?.parentElement) return;
    const sizes = new ResizeObserver(() => card.scrollIntoView({ block: "end" }));
    for (const element of [card, card.parentElement]) sizes.observe(element);
    return () => sizes.disconnect();
  }, []);

  return (
    <div className="suggestions" data-composer-keep-keyboard>
      {/* A list of options holds nothing else, and each row has a button beside its option. */}
      <div
        id={id}
        role="listbox"
        tabIndex={-1}
        aria-label={t("斜杠命令", "Slash commands")}
        aria-owns={entries.map((_, index) => `${id}-${index}`).join(" ")}
      />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the writing goes on in the field */}
      <div ref={rows} className="suggestion-rows" onMouseDown={keepFocusInField}>
        {entries.map((entry, index) => {
          const command = attachCommandHelp(entry, engine, t);
          return (
            <CommandRow
              key={entry.name}
              command={command}
              expanded={unfolded === entry.name}
              onToggle={() => onUnfold(unfolded === entry.name ? null : entry.name)}
              option={{ id: `${id}-${index}`, selected: index === highlight, onPick: () => onPick(entry) }}
            >
              <p>{command.description}</p>
              {command.usage && <code>{command.usage}</code>}
              {command.details && <p>{command.details}</p>}
              {command.examples && command.examples.length > 0 && (
                <p>
                  {t("示例：", "Examples: ")}
                  <code>{command.examples.join(" · ")}</code>
                </p>
              )}
              {command.note && <p>{command.note}</p>}
            </CommandRow>
          );
        })}
      </div>
    </div>
  );
};

const keepFocusInField = (event: MouseEvent): void => event.preventDefault();
