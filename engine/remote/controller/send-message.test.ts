import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { newId } from "#engine/shared/identifiers.ts";
import { RelayWorld } from "../testing/relay-world.ts";
import { TestComputer } from "../testing/test-computer.ts";
import { TestPhone } from "../testing/test-phone.ts";
import type { AgentMessage } from "./agent-message.ts";

let world: RelayWorld;
let phone: TestPhone;
let computer: TestComputer;
let canvasId: string;
/** A finished card on the computer, which the messages answer. */
let parentId: string;

beforeAll(async () => {
  world = await RelayWorld.open();
}, 60_000);
afterAll(() => world.close());
beforeEach(async () => {
  world.network.faults.clear();
  const userId = await world.addPerson();
  phone = new TestPhone(world, userId);
  computer = new TestComputer(world, userId);
  canvasId = newId();
  parentId = phone.addCard(canvasId, computer.addCard(canvasId));
  await computer.work();
});
afterEach(() => computer.stop());

const message = (content: string, more: Partial<AgentMessage> = {}): AgentMessage => ({
  ...{ deliveryId: `delivery:${newId()}`, canvasId, parentId, content, model: "gpt-5.5-codex" },
  ...{ execution: { type: "codex" }, ...more },
});
const send = (sent: AgentMessage) => world.until(phone.controller.send(sent));
const texts = () => computer.ran.map(({ action, text }) => `${action} ${text ?? ""}`.trim());

test("a message becomes a card, which the next one can answer before sync has brought it", async () => {
  const { nodeId } = await send(message("Fix the bug"));
  expect(phone.progress).toEqual(["preparing", "submitting", "queued"]);
  await send(message("And test it", { parentId: nodeId }));
  expect(texts()).toEqual(["send Fix the bug", "send And test it"]);
});
