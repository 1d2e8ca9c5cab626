import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useId, useRef, useState } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { isComposing } from "#ui/shared/dismiss/dismiss-stack.ts";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { lateCode, OnDemand } from "#ui/store/on-demand.tsx";
import { useOpening } from "../dialogs/command-dialog.ts";
import { CommandStatus } from "./menu/command-status.tsx";
import { SlashButton } from "./menu/slash-button.tsx";
import { closedMenu, dismissMenu, type MenuState, menuStateFor, pickCommand, toggleCommand } from "./menu-state.ts";
import { type CommandLists, chooseCommand, matchingCommands, type SlashCommand } from "./slash-command.ts";
import { findCommand, typedWord } from "./slash-parse.ts";

const menuCode = lateCode(() => import("./menu/slash-menu.tsx"));
const helpCode = lateCode(() => import("./help/command-help-dialog.tsx"));

/** The draft that is shown, for as long as it is. It can be written to later too. */
export interface CommandDraft {
  readonly key: string;
  /** As far as it can be a command, else empty: no other text renders the menu. */
  readonly text: string;
  readonly read: () => string;
  readonly write: (text: string) => void;
}

interface SlashCommandsOptions extends CommandLists {
  readonly engine: AgentEngine;
  /** What the commands are for, such as a canvas and a computer. */
  readonly scope: string;
  /** While a message is on its way. */
  readonly disabled: boolean;
  readonly draft: CommandDraft;
  readonly field: RefObject<HTMLTextAreaElement | null>;
  /** Makes a message of a word that is no command but the name of a skill. Tells whether it was one. */
  readonly resolveSkill: (name: string, args: string) => Promise<boolean>;
}

export interface SlashCommandMenu {
  /** The draft is a command, and no message. */
  readonly isActive: boolean;
  /** What the send button does meanwhile. */
  readonly sendAction: CommandAction | undefined;
  /** Closes everything, and gives back what the "/" button has put aside. */
  readonly dismissAndClear: () => void;
  /** Whether it took the key. */
  readonly onKeyDown: (event: KeyboardEvent) => boolean;
  /** For the field, while the menu is open. */
  readonly fieldAttributes: object;
  readonly toolbar: ReactNode;
  readonly panel: ReactNode;
}

interface CommandAction {
  readonly label: string;
  readonly disabled: boolean;
  readonly act: () => Promise<void>;
}

/** Lets the draft that is shown be a command: typing "/", or the button, opens a menu of what there is. */
export const useSlashCommands = (options: SlashCommandsOptions): SlashCommandMenu => {
  const { engine, scope, disabled, draft, field, resolveSkill, ...others } = options;
  const { t } = useLanguage();
  const listId = useId();
  const [menu, setMenu] = useMenuState(draft);
  const request = useScopedRequest(scope, { oneAtATime: true });
  const [answer, setAnswer] = useState({ scope, text: "" });
  const { content: query, ...help } = useOpening<string>(scope);
  const isBusy = disabled || request.busy;

  const commands: readonly SlashCommand[] = [
    { name: "help", openOnSelect: true, run: (args) => void help.open(args) },
    ...others.commands,
  ];
  const lists: CommandLists = { ...others, commands };
  const isPicked = menu.picked !== null && typedWord(draft.text) === menu.picked;
  const entries = menu.dismissed || isPicked ? [] : matchingCommands(draft.text, commands);
  const isOpen = entries.length > 0;
  const highlight = Math.min(menu.highlight, entries.length - 1);

  const change = (next: MenuState): void => {
    setMenu(next);
    draft.write(next.text);
  };
  const changeAndFocus = (next: MenuState): void => {
    forgetAnswer();
    change(next);
    requestAnimationFrame(() => field.current?.focus({ preventScroll: true }));
  };
  const forgetAnswer = (): void => {
    setAnswer({ scope, text: "" });
    if (!request.busy) request.drop();
  };

  const execute = async (text = draft.read()): Promise<void> => {
    const choice = chooseCommand(text, lists);
    if (disabled || choice.kind === "message") return;
    const before = draft.read();
    const { saved } = menu;
    setAnswer({ scope, text: "" });
    await request.run(
      async () => {
        if (choice.kind === "removed")
          throw new Error(t(`/${choice.name} 命令已移除。`, `/${choice.name} has been removed.`));
        if (choice.kind === "unknown") {
          if (await resolveSkill(choice.name, choice.args)) return "";
          throw new Error(unknownCommand(text));
        }
        const result = await choice.run(choice.args);
        // Whoever writes something else by now is not disturbed. A command that was sent as a message has taken the draft
        // with it; what was put aside comes back all the same.
        if (result === false || ![before, saved, ""].includes(draft.read())) return "";
        draft.write(saved ?? "");
        return typeof result === "string" ? result : "";
      },
      (result) => setAnswer({ scope, text: result }),
    );
  };
  const unknownCommand = (text: string): string => {
    const [word] = text.trim().split(/\s/);
    return t(
      `${word} 尚未接入此聊天框。可用操作见 /help；尚未接入的命令不会作为普通消息发送。`,
      `${word} is not integrated here. Use /help for available actions; unavailable commands are not sent as ordinary messages.`,
    );
  };

  const pick = (command: SlashCommand): void => {
    if (command.isMessage || !command.openOnSelect) changeAndFocus(pickCommand(command, menu));
    else {
      // Should it fail, its name may stay in the draft, with nothing more to offer.
      setMenu({ ...menu, picked: command.name });
      void execute(`/${command.name}`);
    }
  };

  const onKeyDown = (event: KeyboardEvent): boolean => {
    const entry = entries[highlight];
    if (!entry || isComposing(event.nativeEvent)) return false;
    const { key, shiftKey, ctrlKey, metaKey } = event;
    const isComplete = findCommand(commands, typedWord(draft.text) ?? "") !== undefined;
    const step = { ArrowDown: 1, ArrowUp: entries.length - 1 }[key];
    if (step) setMenu({ ...menu, highlight: (highlight + step) % entries.length });
    else if (key === "Tab" && !shiftKey) pick(entry);
    else if (key === "Enter" && !(shiftKey || ctrlKey || metaKey || isComplete)) pick(entry);
    else return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  };

  useDismiss(isOpen, () => change(dismissMenu(menu)));

  const status = request.error === null ? answer.scope === scope && answer.text : translateError(request.error);
  const isActive = chooseCommand(draft.text, lists).kind !== "message";
  return {
    isActive,
    sendAction: isActive ? { label: t("执行命令", "Run command"), disabled: isBusy, act: () => execute() } : undefined,
    dismissAndClear: () => {
      if (isOpen) change({ ...closedMenu, text: menu.saved ?? "" });
      help.close();
      forgetAnswer();
    },
    onKeyDown,
    fieldAttributes: isOpen
      ? {
          "aria-controls": listId,
          "aria-autocomplete": "list",
          "aria-activedescendant": `${listId}-${highlight}`,
        }
      : {},
    toolbar: (
      <SlashButton
        pressed={draft.text.trimStart().startsWith("/")}
        listId={isOpen ? listId : undefined}
        disabled={isBusy}
        onPress={() => changeAndFocus(toggleCommand(draft.read(), menu))}
      />
    ),
    panel: (
      <>
        {query !== null && (
          <OnDemand code={helpCode} onFailure={help.close}>
            {({ CommandHelpDialog }) => (
              <CommandHelpDialog engine={engine} commands={commands} initialQuery={query} onClose={help.close} />
            )}
          </OnDemand>
        )}
        {status && <CommandStatus onDismiss={forgetAnswer}>{status}</CommandStatus>}
        {isOpen && (
          <OnDemand code={menuCode}>
            {({ SlashMenu }) => (
              <SlashMenu
                id={listId}
                engine={engine}
                entries={entries}
                highlight={highlight}
                unfolded={menu.unfolded}
                onUnfold={(unfolded) => setMenu({ ...menu, unfolded })}
                onPick={pick}
              />
            )}
          </OnDemand>
        )}
      </>
    ),
  };
};

/** Follows the draft. Whoever leaves it in the middle of a command finds there what the "/" button had put aside. */
const useMenuState = (draft: CommandDraft) => {
  const [kept, setKept] = useState({ key: draft.key, menu: closedMenu });
  const menu = menuStateFor(draft.text, kept.key === draft.key ? kept.menu : closedMenu);
  if (kept.key !== draft.key || kept.menu !== menu) setKept({ key: draft.key, menu });

  const shown = useRef({ draft, menu });
  useEffect(() => {
    shown.current = { draft, menu };
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: with the key it is another draft
  useEffect(
    () => () => {
      const { draft: left, menu: last } = shown.current;
      if (last.saved !== null && left.read().startsWith("/")) left.write(last.saved);
    },
    [draft.key],
  );
  return [menu, (next: MenuState) => setKept({ key: draft.key, menu: next })] as const;
};
