/*
 * Sends a file from the app to an agent's computer and fetches another one back, once for each
 * kind of phone. The whole exchange runs inside the page through api and returns plain values,
 * which are then compared with the computer's own files.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { projectPath } from "#emulators/computer/home/home-folder.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test.each(["android", "ios"] as const)("files reach an agent's computer and come back on %s", async (kind) => {
  const person = await world.backend.auth.accounts.create();
  const computer = await world.openComputer(person);
  const phone = await world.openPhone(kind);
  await phone.signIn(person.name);
  const outcome = await phone.page.evaluate(async (directory) => {
    // Asks again every 100 ms until the result is truthy. It has no limit of its own, so only the
    // test's timeout ends a wait in vain. It is declared in here because code outside the callback
    // does not exist in the page.
    const soon = async <Result>(look: () => Promise<Result | undefined>): Promise<Result> => {
      for (;;) {
        const found = await look();
        if (found) return found;
        await new Promise((done) => setTimeout(done, 100));
      }
    };
    const device = await soon(async () => (await api.remoteAgent.devices())[0]);
    const { id: canvasId } = await api.canvas.create("Tides");
    const percents: number[] = [];
    // The listener is in place before the send, or the first percentage could be missed.
    api.events.onRemoteDeliveryProgress(({ progress }) => {
      if (progress.uploadPercent !== undefined) percents.push(progress.uploadPercent);
    });
    const data = new Uint8Array(3_000_000).fill(7);
    const file = { id: crypto.randomUUID(), name: "notes.bin", kind: "file", size: data.length, data } as const;
    const sha256 = "0".repeat(64);
    const { nodeId } = await api.node.send({
      canvasId,
      parentId: null,
      content: "Hello",
      providerId: "__codex_agent__",
      model: "gpt-5.5-codex",
      attachments: [{ ...file, sha256, mediaType: "application/octet-stream", source: "memory" }],
      execution: { type: "codex", remoteTarget: { deviceId: device.id, epoch: device.epoch, directory } },
    });
    const card = await soon(async () => {
      await api.remoteAgent.card(canvasId, nodeId);
      return (await api.node.tree(canvasId))[0];
    });
    const { text } = await api.codex.generatedFile(nodeId, "README.md", "read");
    return { percents, userMessage: card.userMessage, text };
  }, projectPath);
  // Only the ends are fixed, 0 and 100. The number of steps between them is left open.
  expect([outcome.percents[0], outcome.percents.at(-1)]).toEqual([0, 100]);
  expect(outcome.userMessage).toContain("/notes.bin");
  expect(outcome.text).toBe(String(await computer.home.read("tide-table/README.md")));
});
