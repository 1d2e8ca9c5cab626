// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { resetAppStore } from "#ui/store/reset-app-store.ts";
import { filterByLimits } from "../draft/attachment-rules.ts";
import { resetDraftStore } from "../draft/draft-store.ts";
import { useDraft } from "../draft/drafts.ts";
import { ComposerFrame } from "./composer-frame.tsx";

/**
 * Resolves to null, which the send button takes as nothing sent.
 */
const submit = vi.fn(async () => null);
const runCommand = vi.fn();
const choose = vi.fn();
const takeKey = vi.fn();
/**
 * Sits on an element around the composer, so it hears only the keys that bubble out of the field.
 */
const keyBeyondTheField = vi.fn();

/** Takes no more than five letters, and commands that begin with "/". */
const SampleComposer = () => {
  const isCommand = useDraft((text) => text.startsWith("/"));
  return (
    <ComposerFrame
      inDetail={false}
      modeChoice={{ mode: "codex", locked: false, chatOnly: false, agent: "codex", choose }}
      onCollapse={() => undefined}
      onMessageSent={undefined}
      onVoiceCardCreated={undefined}
      onInputFocus={undefined}
      mode={{
        name: "codex",
        // "Short" has five letters and passes, "Longer" has six and does not.
        canSend: ({ text }) => text.length <= 5,
        stores: [],
        submit,
        attachmentRules: { forAgent: true, filter: (waiting, offered) => filterByLimits(waiting, offered, 1) },
      }}
      context="Context"
      tools={null}
      selects={null}
      field={{ placeholder: "Describe the task", onKeyDown: takeKey }}
      sendAction={isCommand ? { label: "Run command", disabled: false, act: runCommand } : undefined}
    />
  );
};

// The stores are reset before rendering, so the first render starts from an empty draft. Clearing
// the mocks drops their recorded calls, which the tests count from zero.
beforeEach(() => {
  // The tests find buttons by their English names.
  setLanguage("en");
  resetAppStore();
  resetDraftStore();
  vi.clearAllMocks();
  render(
    // biome-ignore lint/a11y/noStaticElementInteractions: stands for whatever lies around the composer
    <div onKeyDown={keyBeyondTheField}>
      <SampleComposer />
    </div>,
  );
});
afterEach(cleanup);

const field = () => screen.getByPlaceholderText("Describe the task");
/**
 * Replaces the whole text of the field; it does not add to it.
 */
const type = (value: string) => fireEvent.change(field(), { target: { value } });

// Empty text and a single space are within five letters, so their refusal comes from the check for
// content and not from `canSend`. "/compact" is too long to be sent, yet its command runs, because
// a mode's action is not subject to `canSend`.
test("a mode decides with each key whether its draft can go out, and may put a command in the place of sending", () => {
  const canSend = (text: string) => {
    type(text);
    return !screen.getByRole<HTMLButtonElement>("button", { name: "Send" }).disabled;
  };
  expect(["", " ", "Short", "Longer"].map(canSend)).toEqual([false, false, true, false]);
  type("/compact");
  fireEvent.click(screen.getByRole("button", { name: "Run command" }));
  expect([runCommand.mock.calls.length, submit.mock.calls.length]).toEqual([1, 0]);
});

// The mode's handler is called before the field stops Enter from bubbling, so it hears both keys
// while the surrounding element hears only Escape.
test("a mode hears every key in the field, and Enter goes no further", () => {
  for (const key of ["Escape", "Enter"]) fireEvent.keyDown(field(), { key });
  expect(takeKey.mock.calls.map(([{ key }]) => key)).toEqual(["Escape", "Enter"]);
  expect(keyBeyondTheField.mock.calls.map(([{ key }]) => key)).toEqual(["Escape"]);
});

// `choose` is a mock, so the mode stays "codex" throughout. The second call gets its "codex" from
// the `agent` of the mode choice.
test("the switch leads from an agent to a chat and back to the same agent", () => {
  for (const name of ["Chat", "Agent"]) fireEvent.click(screen.getByRole("button", { name }));
  expect(choose.mock.calls).toEqual([["chat"], ["codex"]]);
});
