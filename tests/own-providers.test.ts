import { afterAll, beforeAll, expect, test } from "vitest";
import { genericModelErrorMessage } from "#engine/chat/client/model-errors.ts";
import { pdfFile, pngFile } from "#engine/context/attachments/testing/sample-files.ts";
import { openWorld, type Phone, type World } from "./whole-app.ts";

let world: World;
let phone: Phone;
beforeAll(async () => {
  world = await openWorld();
  phone = await world.openPhone();
  await phone.signIn("New account");
});
afterAll(() => world.close());

const files = [
  { name: "boat.png", mimeType: "image/png", buffer: Buffer.from(pngFile(40, 30)) },
  { name: "tides.pdf", mimeType: "application/pdf", buffer: Buffer.from(pdfFile(400)) },
];

test.each([
  { type: "openai", path: "openai/v1", model: "gpt-6-luna", searches: true },
  { type: "anthropic", path: "anthropic/v1", model: "claude-haiku-5-5", searches: true },
  { type: "google", path: "gemini/v1beta", model: "gemini-3.8-flash", searches: true },
  { type: "openai-compatible", path: "zhipu/api/paas/v4", model: "glm-5.3", searches: false },
  { type: "ollama", path: "ollama/v1", model: "qwen3", searches: false },
] as const)(
  "with the user's own key, $type thinks, searches and reads files",
  async ({ type, path, model, searches }) => {
    const baseUrl = `https://models.mossferry.test/${path}`;
    const place = await phone.page.evaluate(
      async (request) => ({
        providerId: (await api.provider.save(request)).id,
        canvasId: (await api.canvas.create()).id,
      }),
      { type, baseUrl, name: type, apiKey: `sk-${type}`, models: [model] },
    );
    const question = { ...place, model, parentId: null, content: "What are these?", files };
    const { card, thoughts, text } = await phone.ask({ ...question, webSearch: searches, reasoningEffort: "high" });
    expect(card).toMatchObject({
      status: "done",
      assistantMessage: text.join(""),
      reasoningMessage: thoughts.join(""),
    });
    expect(card.assistantMessage).toMatch(/PNG \| 24 B \| 40 × 30 [\s\S]* PDF \| 400 B /);
    expect([card.reasoningMessage !== "", card.sources.length > 0]).toEqual([true, searches]);
    const received = world.network.faults
      .received({ host: "models", path })
      .filter(({ body }) => body.includes("these"));
    expect(received.map(({ headers }) => JSON.stringify(headers).includes(`sk-${type}`))).toEqual([true]);
  },
);

test("a key that the vendor refuses and quotes is in no card, trace or log", async () => {
  const apiKey = "sk-nobody-may-read-this";
  const model = "gpt-6-luna";
  const place = await phone.page.evaluate(
    async (request) => ({
      providerId: (await api.provider.save(request)).id,
      canvasId: (await api.canvas.create()).id,
    }),
    { type: "openai" as const, baseUrl: "https://models.mossferry.test/quoting", name: "Old", apiKey, models: [model] },
  );
  const body = { error: { message: `Incorrect API key provided: ${apiKey}` } };
  const answer = { status: 401, body, headers: { "access-control-allow-origin": "*" } };
  world.network.faults.add({ match: { host: "models", path: "/quoting/" }, answer });

  const { card } = await phone.ask({ ...place, model, parentId: null, content: "Hello" });
  const tested = await phone.page.evaluate(({ id, model }) => api.provider.test(id, model), {
    id: place.providerId,
    model,
  });
  expect([card.error, tested.message]).toEqual([genericModelErrorMessage, genericModelErrorMessage]);
  const trace = async () => (await phone.files()).get("diagnostics.log");
  await expect.poll(trace).toMatch(/"event":"response_headers".*"status":401[\s\S]*"event":"failed"/);
  expect(JSON.stringify([await phone.workspace(), await trace(), phone.printed])).not.toContain(apiKey);
});

test("what the user tells on one canvas is known on another", async () => {
  const { page } = phone;
  const providerId = await page.evaluate(async () => {
    await api.settings.set({ chatMemoryEnabled: true });
    return (await api.provider.list()).find(({ name }) => name === "openai")?.id ?? "";
  });
  const tell = async (content: string) => {
    const { id: canvasId } = await page.evaluate(() => api.canvas.create());
    return await phone.ask({ canvasId, parentId: null, content, providerId, model: "gpt-6-luna" });
  };
  const { card } = await tell("My name is Anna and I live in Bergen.");
  const memories = () => page.evaluate((canvasId) => api.memory.list(canvasId), card.canvasId);
  await expect.poll(async () => JSON.stringify(await memories())).toContain("Bergen");
  const answer = await tell("Where do I live?");
  expect(answer.card.assistantMessage).toContain("Bergen");
});
