/*
 * Shows a searchable list of commands with their help. On each render the app's texts are attached
 * to the commands first and the result is then filtered by the query, so the search covers the
 * texts of the current language and engine. The query and the name of the unfolded command are the
 * dialog's own state. Each match becomes a command row without an option, so it can be read and
 * unfolded but not picked.
 */
import { useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { SearchField } from "#ui/shared/panel/search-field.tsx";
import { WebLink } from "../../dialogs/panel-links.tsx";
import { CommandRow } from "../command-row.tsx";
import type { DescribedCommand, SlashCommand } from "../slash-command.ts";
import { attachCommandHelp } from "./command-help.ts";

interface CommandHelpDialogProps {
  readonly engine: AgentEngine;
  readonly commands: readonly SlashCommand[];
  /**
   * May carry the slash, as the filter strips it. An empty string lists everything.
   */
  readonly initialQuery: string;
  readonly onClose: () => void;
}

export const CommandHelpDialog = ({ engine, commands, initialQuery, onClose }: CommandHelpDialogProps) => {
  const { t } = useLanguage();
  // The prop only seeds the state. A later change of initialQuery has no effect on the field while
  // the dialog stays mounted.
  const [query, setQuery] = useState(initialQuery);
  // Holds one name, so unfolding a row folds the one that was open. The name is kept while a
  // search hides its row, which is then still unfolded when it matches again. This relies on names
  // being unique in the list, as do the row keys.
  const [expanded, setExpanded] = useState<string | null>(null);
  // The order matters: filtering before the help is attached would miss words that occur only in
  // the app's own texts, such as those in details and notes.
  const found = commands.map((command) => attachCommandHelp(command, engine, t)).filter(matches(query));
  return (
    <Dialog
      className="is-searchable"
      aria-label={t("命令帮助", "Command help")}
      title={t("命令帮助", "Command help")}
      closeLabel={t("关闭帮助", "Close help")}
      initialFocus="input"
      onClose={onClose}
    >
      <p className="panel-note">
        {t(
          "这里列出当前聊天框已接入的命令。在输入框输入命令后执行，也可以通过旁边的 / 按钮选择。",
          "These commands are available in the current composer. Type a command and run it, or select it from the / button.",
        )}
      </p>
      <div className="panel-tools">
        <SearchField
          aria-label={t("搜索命令帮助", "Search command help")}
          placeholder={t("搜索命令、说明或参数", "Search commands, descriptions or options")}
          value={query}
          onChange={({ target }) => setQuery(target.value)}
        />
      </div>
      <div className="panel-body">
        {found.map((command) => (
          <CommandRow
            key={command.name}
            command={command}
            expanded={expanded === command.name}
            onToggle={() => setExpanded(expanded === command.name ? null : command.name)}
          >
            <CommandDetails {...command} />
          </CommandRow>
        ))}
        {found.length === 0 && (
          <p className="empty-state" role="status">
            {t("没有匹配的命令", "No matching commands")}
          </p>
        )}
      </div>
    </Dialog>
  );
};

/** The summary is left out: it only repeats. */
const matches = (query: string) => {
  // Strips outer spaces and one leading slash, so " /Compact" becomes "compact". An empty query,
  // or a lone slash, becomes the empty string, which every text includes, so all commands are
  // found.
  const wanted = query.trim().replace(/^\//, "").toLocaleLowerCase();
  // Joins the texts into one string and looks for the query as a single phrase, not word by word.
  // Missing fields are harmless, since join turns undefined into an empty string. Aliases are
  // included, so a command can be found by another of its names.
  return ({ name, description, usage, details, note, examples = [], aliases = [] }: DescribedCommand): boolean =>
    [name, description, usage, details, note, ...examples, ...aliases].join(" ").toLocaleLowerCase().includes(wanted);
};

const CommandDetails = (command: DescribedCommand) => {
  // The empty defaults let the length checks below work for a command without examples or aliases,
  // whose sections are then left out. Each example serves as its own React key, so the examples of
  // one command should differ from each other.
  const { description, usage, details, examples = [], note, reference, aliases = [] } = command;
  const { t } = useLanguage();
  return (
    <>
      {description && <p>{description}</p>}
      {usage && (
        <p>
          <span className="label">{t("用法：", "Usage: ")}</span>
          <code>{usage}</code>
        </p>
      )}
      {details && <p>{details}</p>}
      {examples.length > 0 && (
        <p className="examples">
          <span className="label">{t("示例：", "Examples: ")}</span>
          {examples.map((example) => (
            <code key={example}>{example}</code>
          ))}
        </p>
      )}
      {note && <p>{note}</p>}
      <WebLink url={reference}>{t("CLI 官方完整说明", "Full official CLI reference")}</WebLink>
      {aliases.length > 0 && (
        <p>
          <span className="label">{t("别名：", "Aliases: ")}</span>
          {aliases.map((alias) => `/${alias}`).join(", ")}
        </p>
      )}
    </>
  );
};
