// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { setNativeNotificationSound } from "#engine/notices/notification-sound.ts";
import { type Settings, syncedSettingKeys } from "#engine/store/records/settings.ts";
import { pulled } from "#engine/store/testing/sample-records.ts";
import { getThemePreference } from "#engine/theme/theme.ts";
import { offeredProviders } from "#ui/composer/chat/model-choice.ts";
import { refreshProviders } from "#ui/store/account/provider-actions.ts";
import { refreshSettings } from "#ui/store/account/settings-actions.ts";
import { appStore, closeDialog, setCodexComputer, setSettingsOpen } from "#ui/store/app-store.ts";
import { settle } from "#ui/store/testing/held-calls.ts";
import { type HeldEngine, openHeldEngine } from "#ui/store/testing/held-engine.ts";
import { SettingsPanel } from "./settings-panel.tsx";

let engine: HeldEngine;

// The order matters: the engine must be there before the store is filled from it, and both
// refreshes end before the panel renders, so the fields start with stored values. English is set
// because the tests find controls by their English labels.
beforeEach(async () => {
  engine = await openHeldEngine({ providers: [] });
  setLanguage("en");
  await Promise.all([refreshSettings(), refreshProviders()]);
  setSettingsOpen(true);
  render(<SettingsPanel />);
});
afterEach(cleanup);

const field = (label: string | RegExp) => screen.getByLabelText<HTMLInputElement>(label);
const editor = () => document.querySelector<HTMLDialogElement>(".provider-editor");
/**
 * Looks for the exact text, by default inside the provider editor. The default is worked out at
 * each call, and null, also when no editor is open, means the whole document.
 */
const button = (text: string, around: Element | null = editor()): HTMLButtonElement => {
  const found = [...(around ?? document).querySelectorAll("button")].find(({ textContent }) => textContent === text);
  if (!found) throw new Error(`No button says ${text}`);
  return found;
};
const statusIn = (around: Element | null) => around?.querySelector("[role=status]")?.textContent;

/**
 * Starts the action without awaiting its promise, then lets the work it set off settle. Awaiting
 * it would hang wherever a test holds the engine call behind it.
 */
const then = async (happening: () => unknown): Promise<void> => {
  await act(async () => void happening());
  await act(settle);
};
const enter = (label: string | RegExp, value: string) =>
  then(() => fireEvent.change(field(label), { target: { value } }));
const press = (control: HTMLElement) => then(() => control.click());
/**
 * Sends the platform's back event. A test that wants to know whether the press was taken passes
 * its own detail object and reads handled afterwards.
 */
const pressBack = (detail = { handled: false }) =>
  then(() => dispatchEvent(new CustomEvent("mossferry:platform-back", { detail })));
const failSave = (message = "The disk is full") => then(() => engine.calls.find("settings.set").fail(message));
const syncBrings = (patch: Partial<Settings>) => then(() => engine.repository.setSettings(patch).then(refreshSettings));

/**
 * Patterns for the start of the label, as both labels go on in brackets.
 */
const prompt = /^System prompt/;
const budget = /^Context token budget/;

test("a sync replaces a draft only while it is untouched", async () => {
  await enter(prompt, "Half a sen");
  // Brings both values in one go: the prompt has a draft and keeps it, the untouched budget takes
  // the 8000.
  await syncBrings({ systemPrompt: "From the other phone", contextTokenBudget: 8_000 });
  expect([field(prompt).value, field(budget).value]).toEqual(["Half a sen", "8000"]);

  // Typing exactly what is stored ends the draft, so the next sync may replace the text again.
  await enter(prompt, "From the other phone");
  await syncBrings({ systemPrompt: "Newer" });
  expect(field(prompt).value).toBe("Newer");
});

test("a draft outlives a save that fails, and what is typed during one that works", async () => {
  // The settings hold more than one Save button, so this test looks for its button within the
  // prompt's form.
  const { form } = field(prompt);
  engine.calls.hold("settings.set");
  await enter(prompt, " Be brief. ");
  await press(button("Save", form));
  expect(button("Saving…", form).disabled).toBe(true);
  await failSave();
  expect(statusIn(form)).toBe("Save failed: The disk is full");

  await press(button("Save", form));
  // Typed while the second save is held. That save carries the text from when Save was pressed,
  // and as the field has moved on, the newer text stays and can be saved in turn.
  await enter(prompt, " Be brief. And kind.");
  await then(() => engine.calls.release());
  expect((await engine.repository.getSettings()).systemPrompt).toBe(" Be brief. ");
  expect([field(prompt).value, button("Save", form).disabled]).toEqual([" Be brief. And kind.", false]);
});

test("only a budget that can be used is saved, and the field then shows what counts", async () => {
  const save = button("Save", field(budget).form);
  // Too small, not whole, 1000 in another spelling, and empty, which counts as 0. "6e4" is a valid
  // 60000 and is refused only because that is the stored budget.
  for (const text of ["1999", "2000.5", "1e3", "", "6e4"]) {
    await enter(budget, text);
    expect(save.disabled, text).toBe(true);
  }
  // Two million passes the field's own rule, but the engine stores 1000000. The draft ends with
  // the save, so the field shows the stored number instead of the typed one.
  await enter(budget, "2e6");
  await press(save);
  expect([field(budget).value, statusIn(save.form)]).toEqual(["1000000", "Saved"]);
});

test("language and theme change at once and come back after a failure; a tick waits for the save", async () => {
  engine.calls.hold("settings.set");
  await enter("Interface language", "zh-CN");
  // Finding the field by its Chinese label already proves the switch, while the save is still
  // held.
  expect(field("界面语言").value).toBe("zh-CN");
  await failSave();
  // English again, since the language is restored before the banner's text is picked.
  expect(appStore.getState().banner).toBe("Could not save the language setting. Please retry.");

  await enter("Theme", "light");
  expect(getThemePreference()).toBe("light");
  await failSave();
  expect([getThemePreference(), appStore.getState().banner]).toEqual(["system", "Failed to save the theme setting"]);

  await press(field("Advanced mode"));
  // The save is still held here, so the box has to show the stored value and not the click.
  expect(field("Advanced mode").checked).toBe(false);
  await failSave();
  expect(appStore.getState().banner).toBe("Could not save advanced mode. Please retry.");
});

test("dictation is chosen with its service, and a choice that cannot be saved is told", async () => {
  const model = "Transcription model";
  // The option's value is a JSON pair of provider id and model, so one choice sets both settings.
  await enter(model, '["builtin:dictation","gpt-transcribe"]');
  const saved = { dictationProviderId: "builtin:dictation", dictationModel: "gpt-transcribe" };
  expect(await engine.repository.getSettings()).toMatchObject(saved);
  engine.calls.hold("settings.set");
  await enter(model, "off");
  await failSave();
  // The store must still hold the earlier pair: a refused "off" leaves neither half changed.
  expect([appStore.getState().banner, appStore.getState().settings]).toMatchObject(["Could not save settings", saved]);
});

test("what only a later version of the app knows neither hides the settings nor stays for good", async () => {
  const userId = "6f6d7c1e-4d5e-4c6f-8a9b-0c1d2e3f4a5b";
  await engine.repository.prepareSyncForUser(userId);
  const later = { id: "later", type: "telepathy", name: "Later", models_json: '["m"]', enabled: true, updated_at: 5 };
  // Gives each synced setting the same JSON object as its value, so the panel meets an unfamiliar
  // value under all the synced keys at once.
  const settings = syncedSettingKeys.map((key) => ({ key, value: '{"provider":{"id":"x"}}', updated_at: 5 }));
  await then(async () => {
    await engine.repository.applyCloudSnapshot(pulled({ providers: [later], settings }), userId);
    await Promise.all([refreshSettings(), refreshProviders()]);
  });
  const row = screen.getByText("Later").closest("li");
  // Name, type, model count and button text run together, as textContent puts nothing between
  // elements.
  expect(row?.textContent).toBe("Latertelepathy1 modelDelete");
  // The provider is enabled and listed in the settings, yet the composer must not offer it.
  expect(offeredProviders(appStore.getState().providers)).toEqual([]);

  await press(button("Delete", row));
  // Answers the open question with yes; the row may go only after that.
  await then(() => closeDialog(true));
  expect(screen.queryByText("Later")).toBeNull();
});

test("a Save after one that failed halfway changes the provider, and makes no second", async () => {
  await press(button("+ Add"));
  await enter("API Key", "sk-first");
  await enter(/^Model list/, "mine");
  await enter(/^Custom model reasoning/, "mine = HIGH low");
  // Holds only the settings call, so the provider itself is stored before the save fails at its
  // second step.
  engine.calls.hold("settings.set");
  await press(button("Save"));
  await failSave();
  expect(statusIn(editor())).toBe("The disk is full");

  await then(() => engine.calls.release());
  await press(button("Save"));
  // The expected array has one entry and toMatchObject compares array lengths, so a second
  // provider would fail the test.
  expect(await engine.repository.listProviders()).toMatchObject([{ name: "OpenAI", hasKey: true }]);
  // After the save the key field is empty and the reasoning text comes back in its normal form:
  // "mine = HIGH low" reads "mine = high, low".
  expect([statusIn(editor()), field("API Key").value, field(/^Custom model reasoning/).value]).toEqual([
    "Saved",
    "",
    "mine = high, low",
  ]);
});

test("a key goes when the user says so, or with its address, and then the editor says so", async () => {
  // Saves and returns the two things each step checks: whether the first stored provider has a
  // key, and what the editor says.
  const save = async () => {
    await press(button("Save"));
    const [provider] = await engine.repository.listProviders();
    return [provider?.hasKey, statusIn(editor())];
  };
  await press(button("+ Add"));
  await enter("API Key", "sk-first");
  await save();
  await enter("Name", "Work");
  expect(statusIn(editor())).toBe("");
  // The key field is empty by now, and saving it that way keeps the stored key.
  expect(await save()).toEqual([true, "Saved"]);

  // A key typed after the removal was chosen wins: the save ends with a key, not without one.
  await press(button("Remove saved key"));
  await enter("API Key", "sk-second");
  expect(await save()).toEqual([true, "Saved"]);

  // A new address alone drops the stored key, and the status has to say so.
  await enter("Base URL", "https://elsewhere.example/v1");
  expect(await save()).toEqual([false, expect.stringContaining("the key is gone")]);

  await enter("API Key", "sk-third");
  await save();
  await press(button("Remove saved key"));
  expect(await save()).toEqual([false, "Saved"]);
});

// Each row gives a protocol, an address and a part of the expected sentence. The title prints the
// address with %j, so the empty one shows as a pair of quotes.
test.each([
  ["ollama", "", "A phone cannot use"],
  ["ollama", "http://localhost:11434", "localhost is the phone itself"],
  ["ollama", "studio", "is not valid"],
  ["ollama", "ftp://studio", "http:// or https://"],
  ["ollama", "http://models.example", "local network only"],
  ["ollama", "http://studio.local", "cannot be sent over plain HTTP"],
  ["openai", "models.example", "is not valid"],
  ["openai", "http://models.example", "must begin with https://"],
])("%s at %j is refused in the reader's language, and the form stays", async (type, baseUrl, sentence) => {
  await press(button("+ Add"));
  await enter(/^API protocol/, type);
  await enter("Base URL", baseUrl);
  await enter("API Key", "sk-typed");
  await press(button("Save"));
  // The key is still in its field, so a refused address costs the user no typing.
  expect([statusIn(editor()), field("API Key").value]).toEqual([expect.stringContaining(sentence), "sk-typed"]);
});

test("Escape and the back button wait for a save, but not for a test, and close the editor alone", async () => {
  const back = { handled: false };
  const pressEscape = () => then(() => fireEvent.keyDown(document.body, { key: "Escape" }));
  await press(button("+ Add"));
  // Both steps are held, so the test can stop first within the save and then within the connection
  // test.
  engine.calls.hold("provider.save", "provider.test");
  await press(button("Save and test connection"));
  await pressEscape();
  await pressBack(back);
  // The editor stays open, but the back press counts as handled and is not passed on.
  expect([editor()?.open, back.handled]).toEqual([true, true]);

  await then(() => engine.calls.find("provider.save").answer());
  expect(statusIn(editor())).toBe("Testing…");
  await pressEscape();
  expect([editor(), appStore.getState().settingsOpen]).toEqual([null, true]);
});

test("what was typed and not saved goes only when the user says so", async () => {
  // Presses the layer around the box, pointer down first and then click. The detail of 1 marks a
  // click by pointer, as one from the keyboard has 0.
  const pressBeside = (box: Element | null) =>
    then(() => {
      const layer = box?.parentElement ?? document.body;
      fireEvent.pointerDown(layer);
      fireEvent.click(layer, { detail: 1 });
    });
  const question = () => appStore.getState().dialog?.title;
  await enter(prompt, "Half a sen");
  await press(button("+ Add", null));
  // A preset is soon chosen again.
  await enter(/^Vendor/, "moonshot");
  // Only a preset was chosen here, so the editor closes without a question, even though the prompt
  // behind it holds unsaved text.
  await pressBack();
  expect([editor(), question()]).toEqual([null, undefined]);

  await press(button("+ Add", null));
  await enter("Name", "Work");
  await pressBeside(editor());
  // A press beside the editor neither closes it nor asks once something is typed; only a
  // deliberate way out, as in the loop below, raises the question.
  expect([field("Name").value, question()]).toEqual(["Work", undefined]);
  for (const leave of [() => pressBack(), () => press(button("Close"))]) {
    await leave();
    expect(question()).toBe("Discard what you have typed?");
    // Null is the answer of someone who leaves the dialog without choosing, and it must keep the
    // text.
    await then(() => closeDialog(null));
  }
  expect(field("Name").value).toBe("Work");
  await pressBack();
  await then(() => closeDialog(true));
  expect(editor()).toBeNull();

  // The prompt's draft from the start of the test is still unsaved, so the panel now behaves as
  // the editor did.
  await pressBeside(document.querySelector(".settings-panel"));
  expect([appStore.getState().settingsOpen, question()]).toEqual([true, undefined]);
  await pressBack();
  await then(() => closeDialog(true));
  expect(appStore.getState().settingsOpen).toBe(false);
});

test("the back button closes an explanation before the settings", async () => {
  await press(screen.getByRole("button", { name: "About advanced mode" }));
  screen.getByRole("note");
  // The first press is used up by the note; the second finds nothing else open and closes the
  // settings.
  await pressBack();
  expect([screen.queryByRole("note"), appStore.getState().settingsOpen]).toEqual([null, true]);
  await pressBack();
  expect(appStore.getState().settingsOpen).toBe(false);
});

/**
 * Both ticks carry the same label, so they are told apart by their order in the document, Agent
 * before Chat.
 */
const memoryTick = (section: "Agent" | "Chat") =>
  screen.getAllByLabelText<HTMLInputElement>(/^Use Mossferry memory/)[section === "Agent" ? 0 : 1] as HTMLInputElement;

test("an agent's memory has the models that its computer offers, and a choice that is gone stays visible", async () => {
  // The doubled id gets two display names, "sol 1" and "sol 2", so the list shows which one was
  // kept: the first.
  const models = ["gpt-6-luna", "sol", "sol"].map((id, index) => ({ id, displayName: `${id} ${index}` }));
  const { remoteAgent } = api;
  const [device] = await remoteAgent.devices();
  if (!device) throw new Error("No computer");
  const snapshot = { ...device.snapshot, models };
  vi.spyOn(remoteAgent, "devices").mockImplementation(async () => [
    { ...device, snapshot, last_seen: new Date().toISOString() },
  ]);
  setCodexComputer(device.id);

  const codex = screen.getByRole("group", { name: "Codex settings section" }) as HTMLDetailsElement;
  codex.open = true;
  // The toggle event is sent by hand after open is set, so that the section hears of its opening.
  await then(() => fireEvent(codex, new Event("toggle")));
  expect(codex.querySelector("select")).toBeNull();
  await press(memoryTick("Agent"));
  // One tick changes two settings: the agent's memory mode and the memory as a whole.
  expect(await engine.repository.getSettings()).toMatchObject({ agentMemoryMode: "mossferry", memoryEnabled: true });

  const select = field("Codex memory model") as unknown as HTMLSelectElement;
  const options = () => Array.from(select.options, ({ text }) => text);
  expect(options()).toEqual(["GPT-6 Luna (Default)", "Current conversation", "sol 1"]);
  await enter("Codex memory model", "sol");
  await syncBrings({ codexMemoryModel: "gone" });
  // The stored id is not among the offered models, so it gets an option of its own and stays
  // selected rather than silently turning into another model.
  expect([options()[2], select.value]).toEqual(["gone · Unavailable", "gone"]);
});

test("the memory's model follows its provider, and a choice that is gone stays visible", async () => {
  const { id } = await engine.repository.saveProvider({ type: "openai", name: "Mine", models: ["one", "two", "one"] });
  await then(refreshProviders);
  // Lists the chosen text of each select, so the length of the result also tells how many selects
  // are shown.
  const shown = () =>
    [...document.querySelectorAll<HTMLSelectElement>(".memory-model select")].map(
      (select) => select.options[select.selectedIndex]?.textContent,
    );
  await press(memoryTick("Chat"));
  expect(shown()).toEqual(["GPT-6 Luna (Default)"]);

  await syncBrings({ memoryProviderId: "elsewhere", memoryModel: "two" });
  // With a provider that does not exist both selects stay, each naming what is missing.
  expect(shown()).toEqual(["Selected provider unavailable", "Saved model unavailable · Two"]);
  await enter("Chat memory provider", id);
  // "two" was stored before, but choosing a provider starts with its first model.
  expect(shown()).toEqual(["Mine", "One"]);

  engine.calls.hold("settings.set");
  await enter("Chat memory model", "two");
  // While the save is held the new model is already shown, and the provider is locked so that the
  // pair cannot change halfway.
  expect([shown(), field("Chat memory provider").disabled]).toEqual([["Mine", "Two"], true]);
  await failSave();
  expect(shown()).toEqual(["Mine", "One"]);
  expect(appStore.getState().banner).toBe("Could not save the memory model. Please retry.");

  await press(button("Delete"));
  await then(() => closeDialog(false));
  expect(shown()).toEqual(["Mine", "One"]);
  await press(button("Delete"));
  await then(() => closeDialog(true));
  // Deleting the chosen provider brings back the default, and with it the single select.
  expect(shown()).toEqual(["GPT-6 Luna (Default)"]);
});

test("a slider saves when it is let go, and its sound can be heard before that", async () => {
  const player = vi.fn(async () => undefined);
  setNativeNotificationSound(player);
  // The player is set outside the panel, so unmounting would not remove it before the next test.
  onTestFinished(() => setNativeNotificationSound(null));
  const slider = field("Notification sound volume");
  const volumes = async () => (await engine.repository.getSettings()).conversationNotificationVolume;
  await enter("Notification sound volume", "70");
  await enter("Notification sound volume", "80");
  await press(field("Test notification sound"));
  // Two moves have saved nothing, the stored volume is still 50, yet the test sound plays at the
  // slider's 80.
  expect([player.mock.calls, await volumes()]).toEqual([[["done", 80]], 50]);

  engine.calls.hold("settings.set");
  await then(() => fireEvent.pointerUp(slider));
  await failSave();
  // A failed save drops the moved position, so the slider returns from 80 to the stored 50.
  expect([slider.value, appStore.getState().banner]).toEqual(["50", "Could not save volume. Please retry."]);

  await then(() => engine.calls.release());
  await enter("Notification sound volume", "20");
  // Leaving the slider saves as well, without a pointer being released.
  await then(() => fireEvent.blur(slider));
  expect([slider.value, await volumes()]).toEqual(["20", 20]);

  await press(field("Mute notification sound"));
  expect([field("Mute notification sound").title, field("Test notification sound").disabled]).toEqual(["Unmute", true]);
});
