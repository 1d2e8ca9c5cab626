import { expect, test } from "vitest";
import { appProfileLabel, deviceLabel } from "./device-labels.ts";
import type { DeviceSnapshot, RemoteCanvas } from "./device-records.ts";
import { isDeviceOnline, resolveRemoteCard } from "./resolve-card.ts";
import { sampleCanvas, sampleDevice, sampleTurn } from "./testing/sample-device.ts";

test.each([
  ["29.9 s ago", -29_900, true],
  ["30 s ago", -30_000, false],
  ["30 s ahead", 30_000, true],
  ["31 s ahead", 31_000, false],
])("a computer seen %s is online: %j", (_, offset, online) => {
  const now = Date.UTC(2030, 0);
  const device = sampleDevice({ last_seen: new Date(now + offset).toISOString() });
  expect(isDeviceOnline(device, now)).toBe(online);
  expect(isDeviceOnline({ ...device, enabled: false }, now)).toBe(false);
  expect(isDeviceOnline({ ...device, last_seen: "soon" }, now)).toBe(false);
});

/** An app on a computer that has the canvas. Those that name no machine run on the same. */
const app = (id: string, canvas: Partial<RemoteCanvas> = {}, snapshot: Partial<DeviceSnapshot> = {}) =>
  sampleDevice({ id }, { canvases: [sampleCanvas(canvas)], ...snapshot });

const holding = { turns: [sampleTurn({ id: "card", status: "done" })] };
const running = { activeNodeIds: ["card"] };
const busy = { activeNodeIds: ["other"] };
const elsewhere = { machineId: "other" };
const development = { instance: { profile: "development" } };
const idle = { ready: false };
const olderAndBusy = { activeNodeIds: undefined, turns: [sampleTurn({ id: "other" })] };
const claude = { engine: "claude-code" } as const;

test.each<[string, readonly ReturnType<typeof app>[], string, string?]>([
  ["nobody has it", [app("a", { id: "another" })], "offline"],
  ["one computer has the canvas", [app("a")], "ready", "a"],
  ["its engine is not connected", [app("a", {}, idle)], "unavailable", "a"],
  ["Claude Code is not connected, and Codex is", [app("a", claude)], "unavailable", "a"],
  ["Claude Code is connected alone", [app("a", claude, { ...idle, claudeCode: { available: true } })], "ready", "a"],
  ["two computers have the canvas, one ready", [app("a"), app("b", {}, { ...elsewhere, ...idle })], "ambiguous"],
  ["two computers have the canvas, one holds the card", [app("a"), app("b", holding, elsewhere)], "ready", "b"],
  ["two computers hold the card", [app("a", running), app("b", holding, elsewhere)], "ambiguous"],
  [
    "two apps do not say where they run",
    [app("a", {}, { machineId: "" }), app("b", {}, { machineId: "" })],
    "ambiguous",
  ],
  ["the development app runs it", [app("a", holding), app("b", { ...holding, ...running }, development)], "ready", "b"],
  ["one app holds it, another is at work", [app("a", holding), app("b", busy)], "ready", "b"],
  ["both apps are at work", [app("a", busy), app("b", busy)], "ambiguous"],
  ["an older app may be at work", [app("a"), app("b", olderAndBusy)], "ambiguous"],
  ["two apps have it for different agents", [app("a"), app("b", claude)], "ambiguous"],
  ["one of two idle apps is ready", [app("a", {}, idle), app("b", {}, development)], "ready", "b"],
  ["one of two ready apps is installed", [app("a", {}, development), app("b")], "ready", "b"],
  ["two installed apps are ready", [app("b"), app("a")], "ready", "a"],
])("who owns a card when %s", (_, devices, state, owner) => {
  const resolution = resolveRemoteCard(devices, "canvas", "card");
  expect([resolution.state, resolution.device?.id, resolution.canvas?.id]).toEqual([state, owner, owner && "canvas"]);
});

test("computers of one name are told apart", () => {
  const [first, second] = [
    sampleDevice({ id: "0123456789" }),
    sampleDevice({ id: "abcdefghij" }, development),
  ] as const;
  expect(deviceLabel(first, [first, second], "en")).toBe("Mac · Installed app · 01234567");
  expect(deviceLabel(second, [second], "zh-CN")).toBe("Mac · 开发版");
  expect(appProfileLabel("beta", "en")).toBe("another app");
});
