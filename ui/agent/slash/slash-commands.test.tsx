// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { useRef, useState } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { commandHelp } from "./help/command-help-texts.ts";
import type { SlashCommand } from "./slash-command.ts";
import { useSlashCommands } from "./use-slash-commands.tsx";

// What is loaded on demand is there from the start.
await Promise.all([import("./menu/slash-menu.tsx"), import("./help/command-help-dialog.tsx")]);

// The last test switches to Chinese, while the others find buttons by their English labels.
beforeEach(() => setLanguage("en"));
afterEach(cleanup);

/**
 * Keyed by card and kept outside React, so that a command that ends late can still read and write
 * the draft of a card no longer shown. A write here renders nothing by itself, hence the counter
 * in `write`.
 */
const drafts = new Map<string, string>();
/**
 * Knows one skill, and says so without touching the draft. That is why "/tides today" is still in
 * the field after it was sent.
 */
const resolveSkill = vi.fn(async (name: string) => name === "tides");

interface ComposerProps {
  readonly commands: readonly SlashCommand[];
  readonly engine?: AgentEngine;
  readonly card?: string;
}

/** Stands in for a composer. What it would send as a message it shows. */
const Composer = ({ commands, engine = "claude-code", card = "first card" }: ComposerProps) => {
  const field = useRef<HTMLTextAreaElement>(null);
  const [, renderAgain] = useState(0);
  const write = (text: string): void => {
    drafts.set(card, text);
    renderAgain((count) => count + 1);
  };
  const text = drafts.get(card) ?? "";
  const menu = useSlashCommands({
    engine,
    commands,
    field,
    resolveSkill,
    scope: "canvas",
    disabled: false,
    draft: { key: card, text: text.startsWith("/") ? text : "", read: () => drafts.get(card) ?? "", write },
    removedCommands: ["clear", "permissions"],
    messageWords: ["loop"],
  });
  // There is no `sendAction` for an ordinary message. The button then reads "Send" and does
  // nothing, so its label tells which way a draft goes.
  const { label = "Send", disabled = false, act: run } = menu.sendAction ?? {};
  return (
    <>
      {menu.toolbar}
      {menu.panel}
      <textarea
        ref={field}
        value={text}
        onChange={({ target }) => write(target.value)}
        onKeyDown={(event) => void menu.onKeyDown(event)}
      />
      <button type="button" disabled={disabled} onClick={() => void run?.()}>
        {label}
      </button>
    </>
  );
};

/**
 * Changing the card rerenders the same Composer instead of mounting a new one. The hook therefore
 * lives on with its running request and its answer, and sees just another draft key.
 */
const open = (props: ComposerProps) => {
  drafts.clear();
  resolveSkill.mockClear();
  const { rerender } = render(<Composer {...props} />);
  return { chooseCard: (card: string) => rerender(<Composer {...props} card={card} />) };
};
const field = () => screen.getByRole<HTMLTextAreaElement>("textbox");
const type = (value: string) => fireEvent.change(field(), { target: { value } });
/**
 * The async `act` also waits for the promises that the click sets off, so status and field can be
 * checked right after it.
 */
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole("button", { name })));
const key = (name: string, more: object = {}) =>
  act(async () => void fireEvent.keyDown(field(), { key: name, ...more }));
const offered = () => screen.queryAllByRole("option").map((option) => option.querySelector("code")?.textContent);
const status = () => screen.queryByRole("status")?.textContent;

/**
 * Returning undefined counts as carried out: the draft is emptied and no status appears. Only
 * false would leave the draft alone.
 */
const quiet: SlashCommand = { name: "context", aliases: ["ctx"], openOnSelect: true, run: () => undefined };
const sent: SlashCommand = { name: "doctor", isMessage: true };

test("the menu follows what is typed, and gives back what it has put aside", async () => {
  open({ commands: [quiet, { name: "compact", run: () => undefined }, sent] });
  type("Look at the tides");
  await press("Open slash commands");
  expect([field().value, offered()]).toEqual(["/", ["/help", "/context", "/compact", "/doctor"]]);
  await key("Escape");
  expect([field().value, offered()]).toEqual(["Look at the tides", []]);

  await press("Open slash commands");
  // The query is lowered to "ct", which begins the alias "ctx" but neither "context" nor
  // "compact".
  type("/CT");
  expect(offered()).toEqual(["/context"]);
  type("/d");
  // While an input method is composing, Enter belongs to it, so the menu must not pick anything.
  await key("Enter", { isComposing: true });
  expect(field().value).toBe("/d");
  await key("Enter");
  // A message command is not run when picked. Its name goes in front of the text that was put
  // aside, which becomes its arguments.
  expect([field().value, offered()]).toEqual(["/doctor Look at the tides", []]);

  type("/co");
  // Two entries match, context and compact. Up from the first gives (0 + 1) % 2 = 1, so the
  // highlight wraps round to the last.
  await key("ArrowUp");
  await key("Tab");
  expect([field().value, offered()]).toEqual(["/compact ", []]);
  type("/compact");
  act(() => void sendWindowEvent("mossferry:platform-back", { handled: false }));
  await press("Open slash commands");
  expect(field().value).toBe("");
});

test.each(["PR-Check", "潮汐"])(
  "a command that the user has named %s is offered and sent like any other",
  async (name) => {
    open({ commands: [{ name, isMessage: true }] });
    type(`/${name.slice(0, 1)}`.toLowerCase());
    expect(offered()).toEqual([`/${name}`]);
    await key("Tab");
    expect([field().value, offered()]).toEqual([`/${name} `, []]);
    // Both stay messages, by different ways: "PR-Check" is found in lower case and is a message
    // command, while "潮汐" does not begin with a Latin letter and so is not parsed as a command at
    // all.
    expect(screen.queryByRole("button", { name: "Send" })).not.toBeNull();
  },
);

test.each([
  ["/doctor prompts", "Send", undefined],
  ["/loop 5m check", "Send", undefined],
  ["/usr/bin", "Send", undefined],
  ["/Permissions", "Run command", "/permissions has been removed."],
  ["/clear", "Run command", "/clear has been removed."],
  ["/ctx", "Run command", undefined],
  ["/context all", "Run command", "Done with all"],
  ["/tides today", "Run command", undefined],
  [
    "/Foo bar",
    "Run command",
    "/Foo is not integrated here. Use /help for available actions; unavailable commands are not sent as ordinary messages.",
  ],
])("%s", async (text, label, answer) => {
  // For "/ctx" the arguments are "", so `run` returns "": not false, hence the field is emptied,
  // but there is nothing to tell. For "/context all" it returns "Done with all", which becomes the
  // status.
  open({ commands: [{ ...quiet, run: (typed: string) => typed && `Done with ${typed}` }, sent] });
  type(text);
  await press(label);
  expect(status()).toBe(answer);
  // Only a command that was carried out leaves the field. A skill becomes a text of its own.
  expect(field().value).toBe(/^\/(ctx|context)/.test(text) ? "" : text);
  // Skills are asked about last, after removed words and known commands, and by the name in lower
  // case. The error for "/Foo bar" still shows the word as it was typed.
  expect(resolveSkill.mock.calls).toEqual(
    text === "/tides today" ? [["tides", "today"]] : text === "/Foo bar" ? [["foo", "bar"]] : [],
  );
});

test("a command that ends late touches nothing that was written since, and is told of on any card", async () => {
  // Holds the end of each run in order of starting, so the test decides when a run ends and how.
  const ends: PromiseWithResolvers<string>[] = [];
  const run = () => {
    const end = Promise.withResolvers<string>();
    ends.push(end);
    return end.promise;
  };
  const { chooseCard } = open({ commands: [{ name: "export", run }] });
  type("/export");
  await press("Run command");
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Run command" }).disabled).toBe(true);
  type("/export tides.txt");
  await act(async () => ends[0]?.resolve("Exported"));
  // The draft is neither what was sent nor empty by now, so the late result leaves it alone and
  // "Exported" is not shown either.
  expect([field().value, status()]).toEqual(["/export tides.txt", undefined]);

  await press("Run command");
  chooseCard("second card");
  type("/exp");
  await act(async () => ends[1]?.reject(new Error("The disk is full")));
  // Request and answer belong to the scope, "canvas" for both cards, so the error of the first
  // card's command shows on the second.
  expect([field().value, status()]).toEqual(["/exp", "The disk is full"]);

  chooseCard("first card");
  await press("Run command");
  chooseCard("second card");
  await act(async () => ends[2]?.resolve("Exported"));
  expect([field().value, status()]).toEqual(["/exp", "Exported"]);
  chooseCard("first card");
  // The first card still held the text that was sent, so the late end emptied it through that
  // card's own `write`. The second card kept "/exp".
  expect([field().value, status()]).toEqual(["", "Exported"]);
});

test("what was unfolded in the menu folds with the next key", async () => {
  open({ commands: [quiet, sent] });
  type("/");
  await press("expand /context");
  await key("ArrowDown");
  // Arrow keys change just the highlight, so the row stays unfolded; a change of the text folds
  // it. `getByRole` throws when nothing matches, which makes these lines checks without an
  // `expect`.
  screen.getByRole("button", { name: "collapse /context" });
  type("/c");
  screen.getByRole("button", { name: "expand /context" });
});

test("a command that was picked and failed stays in the field without the menu", async () => {
  const fail = () => {
    throw new Error("Select a card first");
  };
  open({ commands: [{ name: "export", openOnSelect: true, run: fail }] });
  type("/export");
  await key("Tab");
  // The error comes before the draft would be emptied, so the name stays. It equals the picked
  // word, which keeps the menu from offering it again.
  expect([field().value, offered(), status()]).toEqual(["/export", [], "Select a card first"]);
});

test("who leaves a card in the middle of a command finds there what was written before", async () => {
  const { chooseCard } = open({ commands: [quiet] });
  type("Look at the tides");
  await press("Open slash commands");
  // Leaving the card runs the cleanup of the old draft key, which writes the text put aside back
  // over the "/".
  chooseCard("second card");
  expect(field().value).toBe("");
  chooseCard("first card");
  expect(field().value).toBe("Look at the tides");
});

test.each(["en", "zh-CN"] as const)("a search for a command finds what is about it, in %s", async (language) => {
  setLanguage(language);
  // The hook adds its own "help" in front, so a second one here would be listed twice.
  const names = Object.keys(commandHelp).filter((name) => name !== "help");
  open({ commands: names.map((name) => ({ name, run: () => undefined })) });
  type("/help /Compact");
  await press(language === "en" ? "Run command" : "执行命令");
  const dialog = within(screen.getByRole("dialog"));
  const found = () =>
    dialog.queryAllByRole("button", { name: /^expand/ }).map((button) => button.getAttribute("aria-label"));
  // The arguments of "/help" become the first search, where slash and capitals do not matter. More
  // than the beginning of a name counts, since "/autocompact" is found too.
  expect(found()).toEqual(["expand /help", "expand /autocompact", "expand /compact"]);
  fireEvent.change(dialog.getByRole("searchbox"), { target: { value: "no such thing" } });
  expect([found(), dialog.queryByRole("status")?.textContent]).toEqual([
    [],
    language === "en" ? "No matching commands" : "没有匹配的命令",
  ]);
});
