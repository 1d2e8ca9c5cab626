import type { Locator } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { openAgent } from "./open-agent.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterEach(() => world.network.faults.clear());
afterAll(() => world?.close());

const upload = { method: "POST", path: "/storage/v1/object/attachments" };
const notes = { name: "notes.txt", mimeType: "text/plain", buffer: Buffer.from("The moon") };

/** Somebody has just sent a message with a file to an agent, and its upload takes its time. */
const sendWithFile = async (delayMs: number) => {
  const agent = await openAgent(world, "Codex");
  const { page, button, field, answer } = agent;
  page.setDefaultTimeout(15_000);
  const attach = async () => {
    await button("Add attachment").tap();
    const chooser = page.waitForEvent("filechooser");
    await page.getByRole("menuitem", { name: "File" }).tap();
    await (await chooser).setFiles([notes]);
  };
  await attach();
  await field.fill("Deploy the release");
  world.network.faults.add({ match: upload, delayMs });
  await button("Send").tap();
  await stateOf(answer, "Uploading attachments").waitFor();
  return agent;
};

const stateOf = (turn: Locator, text: string) => turn.locator(".detail-state", { hasText: text });

test("a message goes on when the app was ended during its upload, and again before its computer took it, and runs once", async () => {
  const { computer, phone, answer } = await sendWithFile(60_000);
  world.network.faults.clear();
  computer.misbehave({ isFrozen: true });
  for (let start = 0; start < 2; start += 1) {
    await phone.restart();
    await stateOf(answer, "Waiting for computer confirmation").waitFor();
    await answer.getByText("Deploy the release").waitFor();
  }
  computer.behave();
  await answer.getByText("notes.txt").first().waitFor();
  await expect
    .poll(async () => (await phone.workspace()).flatMap(({ cards }) => cards.map(({ userMessage }) => userMessage)))
    .toEqual([expect.stringContaining("Deploy the release")]);
});
