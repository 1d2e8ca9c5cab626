import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import type { AgentMessage } from "#engine/remote/controller/agent-message.ts";
import type { AgentCard } from "#engine/remote/controller/agent-services.ts";
import { RemoteAgentController } from "#engine/remote/controller/remote-agent-controller.ts";
import { RemoteAgentCloud } from "#engine/remote/relay/remote-agent-cloud.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { startComputer } from "./computer.ts";
import { signInComputer } from "./computer-account.ts";

let backend: EmulatedBackend;
let folder: string;

beforeAll(async () => {
  backend = await createBackend();
  folder = await mkdtemp(join(tmpdir(), "mossferry-computer-"));
});

afterAll(async () => {
  await backend.close?.();
  await rm(folder, { recursive: true });
});

const pace = { firstMs: 0, activityMs: 0, charactersPerSecond: 20_000 };

test("a phone starts a session and sees it end", async () => {
  const person = await backend.auth.accounts.create();
  const account = signInComputer(backend, person);
  const computer = await startComputer({ account, folder: join(folder, person.id), pace });
  const phone = new RemoteAgentController({
    relay: new RemoteAgentCloud(account),
    userId: account.userId,
    getNode: async (id): Promise<AgentCard | undefined> => {
      const { data } = await account.clientOf(person.id).from("nodes").select("*").eq("id", id);
      const row = data?.[0];
      return row && { id, canvasId: String(row.canvas_id), providerId: String(row.provider_id) };
    },
    sync: async () => undefined,
    publishCanvas: async () => undefined,
    onDeliveryProgress: () => undefined,
  });
  await expect.poll(() => phone.devices()).toHaveLength(1);
  const [device] = await phone.devices();
  const canvasId = newId();
  const message: AgentMessage = {
    ...{ canvasId, parentId: null, content: "Hello", model: "gpt-5.5-codex" },
    execution: {
      type: "codex",
      remoteTarget: { deviceId: device?.id ?? "", epoch: device?.epoch ?? "", directory: "/home/emulated" },
    },
  };
  const { nodeId } = await phone.send(message);
  await expect.poll(async () => (await phone.card(canvasId, nodeId)).canvas?.turns[0]?.status).toBe("done");
  await computer.close();
});
