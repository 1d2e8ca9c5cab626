import { useEffectEvent, useLayoutEffect, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { ClaudeCommand } from "#engine/remote/commands/claude-commands.ts";
import { usePolling } from "#ui/shared/requests/use-polling.ts";
import type { ScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { leaveText } from "#ui/store/app-store.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";
import type { AskClaude } from "../dialogs/claude-info-panel.tsx";
import { type AnsweredCommand, type ClaudeCommandResult, parseClaudeAnswer } from "./panel-records.ts";
import { mergePluginActionResult } from "./plugins/merge-plugin-result.ts";

/** An open panel, as its parts see it. */
export interface ClaudePanel {
  /** What is shown. Whatever goes on from there means the command that brought it, not the last press. */
  readonly answered: AnsweredCommand;
  /** The last command that was run. */
  readonly latest: ClaudeCommand;
  readonly busy: boolean;
  readonly error: string | null;
  /** It changes the computer, and waits for the user's word. */
  readonly confirmation: ClaudeCommand | null;
  /** A text for the user to change: a memory file, or a plugin's configuration. */
  readonly content: string;
  readonly setContent: (content: string) => void;
  /** It was changed, and the computer does not have it yet. */
  readonly unsaved: boolean;
  /** Runs a command of this panel, after a question where it changes something. */
  readonly request: (command: Omit<ClaudeCommand, "name">) => void;
  readonly confirm: () => void;
  readonly cancel: () => void;
  /** Does something on the phone; a failure is shown like a command's. */
  readonly attempt: (action: () => Promise<unknown>) => void;
}

export interface ClaudePanelOptions {
  readonly firstCommand: ClaudeCommand;
  readonly ask: AskClaude;
  readonly request: ScopedRequest;
}

export const useClaudePanel = ({ firstCommand, ask, request }: ClaudePanelOptions): ClaudePanel => {
  const { language } = useLanguage();
  const [answered, setAnswered] = useState<AnsweredCommand>({ command: firstCommand, result: {} });
  const [latest, setLatest] = useState(firstCommand);
  const [confirmation, setConfirmation] = useState<ClaudeCommand | null>(null);
  const [content, setContent] = useState("");
  const [savedContent, setSavedContent] = useState("");
  const unsaved = content !== savedContent;
  const [pollFailure, setPollFailure] = useState<string | null>(null);
  const error = request.error ?? pollFailure;

  const askComputer = async (command: ClaudeCommand): Promise<ClaudeCommandResult> => {
    const result = parseClaudeAnswer(await ask({ kind: "command", command: { ...command, language } }));
    if (!result) throw new Error(notSupported);
    return result;
  };

  const takeContent = (text: string): void => {
    setContent(text);
    setSavedContent(text);
  };

  const show = (command: ClaudeCommand, answer: ClaudeCommandResult): void => {
    setAnswered(({ result: shown }) => ({
      command,
      result: command.name === "plugin" ? mergePluginActionResult(shown, answer, command) : answer,
    }));
    if (answer.content !== undefined) takeContent(answer.content);
    else if (command.content === content) setSavedContent(content);
  };

  const run = (command: ClaudeCommand): void => {
    setLatest(command);
    setConfirmation(null);
    setPollFailure(null);
    // The text of one plugin must not stand under the name of another, should that not be read.
    if (command.action === "configure" && command.content === undefined) takeContent("");
    void request.run(
      () => askComputer(command),
      (answer) => show(command, answer),
    );
  };
  const requestCommand = (command: ClaudeCommand): void => {
    if (needsNoQuestion(command)) run(command);
    else setConfirmation(command);
  };
  const requestFirst = useEffectEvent(() => requestCommand(firstCommand));
  // Before the first frame, which would show an empty list.
  useLayoutEffect(() => requestFirst(), []);

  // Nobody presses a button for these, so they show no progress, and give way to what the user does or is asked.
  const poll = request.busy || confirmation ? null : pollOf(answered, error);
  usePolling(poll && `${poll.action} ${poll.target}`, {
    read: async () => poll && { command: poll, answer: await askComputer(poll) },
    onResult: (polled) => {
      setPollFailure(null);
      if (polled) show(polled.command, polled.answer);
    },
    onFailure: (failure) => setPollFailure(cleanErrorMessage(failure)),
    pauseMs: () => 1_500,
    pauseFirst: true,
  });

  return {
    answered,
    latest,
    busy: request.busy,
    error: error && cleanErrorMessage(error),
    confirmation,
    content,
    setContent,
    unsaved,
    request: (command) => {
      const { name } = firstCommand;
      // All that /memory answers takes the place of its editor.
      const replacesText = name === "memory" && command.content === undefined;
      leaveText(unsaved && replacesText, () => requestCommand({ ...command, name }));
    },
    confirm: () => confirmation && run(confirmation),
    cancel: () => setConfirmation(null),
    attempt: (action) => void request.run(action, () => undefined),
  };
};

const notSupported = "请更新执行电脑以支持此命令。 / Update the execution computer to support this command.";

/** Commands that only read, or that end something the user has begun in the panel. */
const harmlessActions: readonly string[] = [
  "list",
  "available",
  "details",
  "read",
  "output",
  "poll",
  "cancel",
  "marketplace-list",
  "login-status",
  "login-submit",
  "login-cancel",
];

/** Plugins are installed and switched by one press: the computer itself asks before a shell command runs. */
const needsNoQuestion = ({ name, action = "list" }: ClaudeCommand): boolean =>
  name === "plugin" || harmlessActions.includes(action);

/** What to ask again and again while a sign-in or a long piece of work goes on. After a failure, the work is left alone. */
const pollOf = ({ command, result }: AnsweredCommand, error: string | null): ClaudeCommand | null => {
  const { loginId, loginDone, operationId, running } = result;
  if (loginId && !loginDone) return { name: "mcp", action: "login-status", target: loginId };
  if (operationId && running && error === null) return { name: command.name, action: "poll", target: operationId };
  return null;
};
