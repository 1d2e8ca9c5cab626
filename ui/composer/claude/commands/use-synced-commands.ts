/*
 * Asks the computer for its command catalog and turns the entries that the app does not know into
 * slash commands sent as messages. An effect starts the request when scope, readiness or the lone
 * slash changes, and `retry` starts the same request by hand. The answer is stored with its scope,
 * so a list fetched for one draft is not offered in another.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { type ListedClaudeCommand, unknownClaudeCommands } from "#engine/remote/commands/claude-command-kinds.ts";
import { plainObjectFrom } from "#engine/shared/plain-data.ts";
import { readListOf, readRecord, readText } from "#engine/shared/read-data.ts";
import { localizeClaudeCommand } from "#ui/agent/slash/help/claude-catalog-texts.ts";
import type { SlashCommand } from "#ui/agent/slash/slash-command.ts";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { requestClaudeInformation } from "../claude-requests.ts";

/** The commands that the computer has besides those that the app knows, such as the user's own skills. */
export const useSyncedCommands = (scope: string, { ready, isAsked }: { ready: boolean; isAsked: boolean }) => {
  const { t } = useLanguage();
  const { error, run } = useScopedRequest(scope);
  const [synced, setSynced] = useState({ scope, commands: noCommands });
  // After a change of scope the state still holds the former list until the next answer. Comparing
  // the scopes hides it in the same render.
  const commands = synced.scope === scope ? synced.commands : noCommands;

  const sync = (): void =>
    void run(
      async (signal) => {
        const answer = await requestClaudeInformation({ kind: "command", command: { name: "catalog" } }, signal);
        // An empty list is truthy and counts as an answer; only an unreadable or absent one leads
        // to the error below.
        const listed = readCommands(plainObjectFrom(plainObjectFrom(answer)?.command)?.commands);
        if (listed) return listed;
        throw new Error(t("执行电脑尚不支持命令同步。", "The execution computer does not support command sync yet."));
      },
      (listed) => setSynced({ scope, commands: listed }),
    );
  // Sees the current `scope` and `t` without being a dependency, so a change of language alone
  // does not sync again.
  const syncNow = useEffectEvent(sync);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them may have changed what the computer has
  useEffect(() => {
    if (ready) syncNow();
  }, [scope, ready, isAsked]);

  return {
    commands: unknownClaudeCommands(commands).map((command) => describe(localizeClaudeCommand(command, t))),
    error,
    retry: sync,
  };
};

const noCommands: readonly ListedClaudeCommand[] = [];

/**
 * Only the name is required; `describe` fills in a missing description or hint with an empty text.
 */
const readCommands = readListOf(
  readRecord<ListedClaudeCommand>(
    { name: readText },
    { aliases: readListOf(readText), description: readText, argumentHint: readText },
  ),
);

/**
 * With the name "tidy" and the hint "[path]" the usage is "/tidy [path]"; without a hint, trimming
 * leaves "/tidy".
 */
const describe = ({ name, aliases, description = "", argumentHint = "" }: ListedClaudeCommand): SlashCommand => ({
  isMessage: true,
  name,
  aliases,
  description,
  details: description,
  usage: `/${name} ${argumentHint}`.trim(),
  examples: [`/${name}`],
});
