/*
 * Holds voice conversations with an emulated agent and checks that sound flows and that the
 * microphone is let go at the end. noteSound wraps the browser's own functions inside the page and
 * has to run before a conversation starts; microphones and isHeard then read what it has
 * collected. The first test walks through one conversation with muting, the second begins a new
 * one for each way of ending.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { VoiceTrouble } from "#emulators/computer/computer-faults.ts";
import { openAgent } from "./open-agent.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

/** Notes every microphone that the app opens, and every connection for a voice. */
const noteSound = (page: Page) =>
  page.evaluateHandle(() => {
    const microphones: MediaStreamTrack[] = [];
    const connections: RTCPeerConnection[] = [];
    // Bound to its owner and kept before the replacement below, which calls it for the real
    // stream.
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted);
      microphones.push(...stream.getTracks());
      return stream;
    };
    // The extends clause is evaluated before the assignment, so the new class builds on the
    // browser's own.
    window.RTCPeerConnection = class extends RTCPeerConnection {
      constructor() {
        super();
        connections.push(this);
      }
    };
    // The handle points at the live arrays in the page, so later reads include what was opened
    // after this call.
    return { microphones, connections };
  });
type Sound = Awaited<ReturnType<typeof noteSound>>;

/**
 * A muted track gives "off", whatever its state; otherwise the result is "live" or "ended".
 */
const microphones = (sound: Sound) =>
  sound.evaluate((noted) => noted.microphones.map(({ enabled, readyState }) => (enabled ? readyState : "off")));

/** Whether the agent's voice has come through. */
const isHeard = (sound: Sound) =>
  sound.evaluate(async ({ connections }) => {
    // Only the latest connection counts. Without one there are no stats and the answer is false,
    // which lets the caller poll from the start.
    const stats = await connections.at(-1)?.getStats();
    return [...(stats?.values() ?? [])].some(
      ({ type, totalAudioEnergy }) => type === "inbound-rtp" && totalAudioEnergy > 0,
    );
  });

const spoken = "(Spoken for";

test("a conversation begins on an empty canvas, brings cards, and ends when the agent has had its say", async () => {
  const { phone, page, button, field } = await openAgent(world, "Codex");
  const sound = await noteSound(page);
  await field.fill("For later");
  await button("Start voice conversation").tap();
  await page.getByText("Voice conversation active").waitFor();
  await page.locator(".detail-turn").getByText(spoken).first().waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await expect.poll(() => isHeard(sound)).toBe(true);

  await button("Mute").tap();
  await page.getByText("microphone muted").waitFor();
  expect(await microphones(sound)).toEqual(["off"]);
  await button("Unmute").tap();
  // More than one such text means that the agent has answered again after the microphone came
  // back.
  await expect.poll(() => page.locator(".detail-turn").getByText(spoken).count()).toBeGreaterThan(1);

  await button("End voice conversation").tap();
  await page.getByText("Finishing reply…").waitFor();
  await button("Start voice conversation").waitFor();
  // Reads readyState directly, because microphones() would show "off" for a disabled track even if
  // it were still live.
  expect(await sound.evaluate((noted) => noted.microphones.map(({ readyState }) => readyState))).toEqual(["ended"]);
  const [canvas] = await phone.workspace();
  expect(canvas?.cards.length).toBeGreaterThan(1);
  // These words belong to the connection's session description, which must not end up in the
  // phone's output.
  expect(phone.printed.filter((line) => /ice-pwd|fingerprint/.test(line))).toEqual([]);
});

type Agent = Awaited<ReturnType<typeof openAgent>>;

interface Ending {
  readonly ending: string;
  readonly trouble?: VoiceTrouble;
  /** Done to a conversation that is under way. */
  readonly end?: (agent: Agent) => unknown;
  readonly told?: string;
}

/**
 * Rows with a trouble fail while starting and need no end; the others are ended once they are
 * active. Another account comes last, since the switch leaves the canvas and draft that the other
 * rows rely on.
 */
const endings: readonly Ending[] = [
  { ending: "an older app on the computer", trouble: "old", told: "Update the execution computer to support voice." },
  { ending: "a Codex that refuses", trouble: "refused", told: "No voice for this account" },
  {
    ending: "a connection that is lost",
    end: ({ computer }) => computer.misbehave({ voice: "lost" }),
    told: "Voice connection ended.",
  },
  { ending: "Stop", end: ({ button }) => button("Stop").tap() },
  { ending: "Escape", end: ({ page }) => page.keyboard.press("Escape") },
  {
    ending: "the app in the background",
    end: ({ page }) =>
      page.evaluate(() => {
        // An own property hides the one that document inherits, and deleting it afterwards brings
        // the real value back for the next row.
        Object.defineProperty(document, "hidden", { configurable: true, value: true });
        document.dispatchEvent(new Event("visibilitychange"));
        Reflect.deleteProperty(document, "hidden");
      }),
  },
  { ending: "another account", end: ({ phone }) => phone.signIn("New account", "add-account") },
];

test("a conversation goes on from a card, and whatever ends it releases the microphone", async () => {
  const agent = await openAgent(world, "Codex");
  const { computer, page, button, field } = agent;
  const sound = await noteSound(page);
  await field.fill("Tidy up");
  await button("Send").tap();
  for (const { ending: message, trouble = null, end, told } of endings) {
    // Set before the start, and null clears what the row before has left behind.
    computer.misbehave({ voice: trouble });
    await expect.poll(() => button("Start voice conversation").isEnabled(), { message }).toBe(true);
    await field.fill("For later");
    await button("Start voice conversation").tap();
    if (end) await page.getByText("Voice conversation active").waitFor();
    await end?.(agent);
    if (told) await page.getByRole("alert").getByText(told).waitFor();
    // The list grows over all rows, so earlier microphones are checked again. A conversation that
    // was refused before opening one passes as well.
    await expect.poll(() => microphones(sound), { message }).not.toContain("live");
    // The draft has to survive each ending, except where the account has changed.
    if (message !== "another account") expect(await field.inputValue(), message).toBe("For later");
  }
});
