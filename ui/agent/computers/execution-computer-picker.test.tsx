// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { Profiler } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import type { DeviceSnapshot } from "#engine/remote/devices/device-records.ts";
import { sampleDevice } from "#engine/remote/devices/testing/sample-device.ts";
import { resetAppStore } from "#ui/store/reset-app-store.ts";
import { stubComputer } from "../testing/stub-computer.ts";
import { ExecutionComputerPicker } from "./execution-computer-picker.tsx";
import { useExecutionComputers } from "./use-execution-computers.ts";

// The clock must be faked before a picker is mounted, so that `pass` controls its timers. The
// expected texts are the English ones.
beforeEach(() => {
  vi.useFakeTimers();
  setLanguage("en");
});
// Unmounting comes first, so the store is reset with no picker left on screen to react to it.
afterEach(() => {
  cleanup();
  resetAppStore();
  vi.useRealTimers();
});

/**
 * The id doubles as the name, so a test can pick a computer by its label and find the same word as
 * `deviceId` in the requests. The given snapshot is spread last and wins over `canStart: true`.
 */
const computer = (id: string, snapshot: Partial<DeviceSnapshot> = {}) =>
  sampleDevice({ id, name: id }, { instance: {}, canStart: true, ...snapshot });

/**
 * The hook has to run inside a component, and here it also runs below the Profiler, so its state
 * changes count as renders.
 */
const Picker = ({ engine }: { readonly engine: AgentEngine }) => (
  <ExecutionComputerPicker computer={useExecutionComputers(true, engine)} engine={engine} />
);

/**
 * Hands back functions rather than values, because both the render count and the text change as
 * the test goes on.
 */
const openPicker = (engine: AgentEngine = "codex") => {
  const onRender = vi.fn();
  const { container } = render(
    <Profiler id="picker" onRender={onRender}>
      <Picker engine={engine} />
    </Profiler>,
  );
  return { renders: () => onRender.mock.calls.length, text: () => container.textContent };
};

/**
 * The async form lets promise callbacks run between timers, and `act` applies the state updates
 * before the next expectation.
 */
const pass = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));
const select = (name: string) => screen.getByRole("combobox", { name });
const shown = (name: string) => select(name).textContent;
const choose = (name: string, option: string) => {
  fireEvent.click(select(name));
  fireEvent.click(screen.getByRole("option", { name: option }));
};
/**
 * The second click closes the list again, so that a following `choose` opens it instead of closing
 * it. "Old (update required) (disabled)" is the option's own text plus the mark added here.
 */
const options = (name: string) => {
  fireEvent.click(select(name));
  const found = screen
    .getAllByRole("option")
    .map((option) => `${option.textContent}${option.getAttribute("aria-disabled") === "true" ? " (disabled)" : ""}`);
  fireEvent.click(select(name));
  return found;
};

const computers = "Execution computer";
const folders = "Working directory on computer";

test("computers come and go, a chosen one stays chosen, and each keeps the folder that was set for it", async () => {
  const { report } = stubComputer();
  const { text } = openPicker();
  // No time has passed yet, so this is the loading text; `pass(0)` then lets the first look
  // finish.
  expect(shown(computers)).toBe("Looking for online computers…");
  await pass(0);
  expect(text()).toMatch(/^ComputerChoose an online computerSign in to the same Mossferry account/);

  // "/work" stands here twice but is expected once in the list of folders.
  const recent = { recentDirectories: { codex: ["/work", "/work", "/play"] } };
  const [study, office] = [computer("Study", recent), computer("Office", { start: { directory: "/start" } })];
  report(study, office, computer("Old", { canStart: false }));
  await pass(5_000);
  expect(options(computers)).toEqual([
    "Choose an online computer",
    "Study",
    "Office",
    "Old (update required) (disabled)",
  ]);
  choose(computers, "Study");
  expect(options(folders)).toEqual(["Select working directory", "/work", "/play", "Enter path…"]);
  choose(folders, "/play");
  // Office has no recent folders in its snapshot, so its start directory is what shows. Going back
  // to Study must bring "/play", not the first recent folder.
  choose(computers, "Office");
  expect(shown(folders)).toBe("/start");
  choose(computers, "Study");
  expect(shown(folders)).toBe("/play");

  // Study is missing from this report. The choice is kept by id, while the folder row goes away
  // with the device; once Study is reported again, both come back without a new choice.
  report(office);
  await pass(5_000);
  expect([shown(computers), screen.queryByRole("combobox", { name: folders })]).toEqual([
    "Selected computer is offline",
    null,
  ]);
  report(study, office);
  await pass(5_000);
  expect([shown(computers), shown(folders)]).toEqual(["Study", "/play"]);
});

test("a path can be typed, and Escape and Enter lead back to the list", async () => {
  stubComputer().report(computer("Study"));
  openPicker();
  await pass(0);
  choose(computers, "Study");
  // Either key must leave the text field and keep what was typed, so the list then shows "/Enter"
  // and later "/Escape".
  for (const key of ["Enter", "Escape"]) {
    choose(folders, "Enter path…");
    const field = screen.getByRole("textbox", { name: folders });
    expect(document.activeElement).toBe(field);
    fireEvent.change(field, { target: { value: `/${key}` } });
    fireEvent.keyDown(field, { key });
    expect(shown(folders)).toBe(`/${key}`);
  }
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Browse" }).disabled).toBe(true);
});

test("a computer connects its agent when asked, and what came of it is not said of another one", async () => {
  // Only Office refuses. Study's request raises no error, but its snapshot goes on saying
  // `available: false`, so that attempt ends in a timeout.
  const { report, requests } = stubComputer(({ deviceId }) => {
    if (deviceId === "Office") throw new Error("Sign in on the computer");
    return undefined;
  });
  const claude = { claudeCode: { available: false } };
  // "Codex only" reports no `claudeCode` and is therefore left out of the list for this engine.
  report(computer("Study", claude), computer("Office", claude), computer("Codex only"));
  const { text } = openPicker("claude-code");
  await pass(0);
  expect(options(computers)).toEqual(["Choose an online computer", "Study", "Office"]);
  choose(computers, "Study");
  fireEvent.click(screen.getByRole("button", { name: "Connect Claude Code on the remote computer" }));
  await pass(70_500);
  expect(screen.getByRole("alert").textContent).toBe("Connection timed out; check Claude Code on the computer");
  // The timeout was Study's, so its alert must vanish as soon as Office is chosen.
  choose(computers, "Office");
  expect(screen.queryByRole("alert")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "Connect Claude Code on the remote computer" }));
  expect(text()).toContain("Checking Claude Code on the remote computer…");
  await pass(750);
  expect(screen.getByRole("alert").textContent).toBe("Sign in on the computer");
  // A snapshot that says the agent is available replaces both the error and the connect button.
  report(computer("Office", { claudeCode: { available: true } }));
  await pass(5_000);
  expect([text()?.includes("Claude Code will run on Office."), screen.queryByRole("alert")]).toEqual([true, null]);
  expect(requests.map(({ action, engine, deviceId }) => [action, engine, deviceId])).toEqual([
    ["prepare", "claude-code", "Study"],
    ["prepare", "claude-code", "Office"],
  ]);
});

test("a failed look empties the list and says why, and one that brings nothing new renders nothing", async () => {
  const { report, fail } = stubComputer();
  // The message carries both languages around a slash; with English set, only the second half is
  // shown.
  fail("无法连接 / Could not connect");
  const { renders } = openPicker();
  await pass(0);
  expect([shown(computers), screen.getByRole("alert").textContent]).toEqual([
    "Choose an online computer",
    "Could not connect",
  ]);
  report(computer("Study"));
  await pass(5_000);
  // The two options are the placeholder and Study.
  expect([options(computers).length, screen.queryByRole("alert")]).toEqual([2, null]);
  // Counted after `options` has opened and closed the list, so those renders are already included.
  // The ten seconds are twice the wait that brought in a new report above, and the unchanged
  // answer must not add a render.
  const before = renders();
  await pass(10_000);
  expect(renders()).toBe(before);
});
