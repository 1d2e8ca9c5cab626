/*
 * Asks each built-in provider through the app's own page and checks the card that comes back
 * against the streamed pieces. One world and one signed-in phone serve all the tests, so every
 * question gets a new canvas from placeFor, whose result is spread straight into phone.ask.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { pdfFile, pngFile } from "#engine/context/attachments/testing/sample-files.ts";
import { builtInProviders } from "#engine/models/built-in/provider-table.ts";
import { openWorld, type Phone, type World } from "./whole-app.ts";

let world: World;
let phone: Phone;
beforeAll(async () => {
  world = await openWorld();
  phone = await world.openPhone();
  await phone.signIn("New account");
  await phone.page.evaluate(async () => void (await api.provider.refreshOnStartup()));
});
afterAll(() => world.close());

const photo = { name: "boat.png", mimeType: "image/png", buffer: Buffer.from(pngFile(40, 30)) };
const paper = { name: "tides.pdf", mimeType: "application/pdf", buffer: Buffer.from(pdfFile(400)) };

/** A new canvas, and the last of the models that the provider lists. */
const placeFor = (providerName: string) =>
  phone.page.evaluate(async (wanted) => {
    // This callback runs in the page and cannot see providerName, so the name is handed over as an
    // argument.
    const provider = (await api.provider.list()).find(({ name }) => name === wanted);
    const { id: canvasId } = await api.canvas.create();
    return { canvasId, parentId: null, providerId: provider?.id ?? "", model: provider?.models.at(-1) ?? "" };
  }, providerName);

test.each(builtInProviders)("$name streams the answer of a model that it lists", async ({ name }) => {
  const { card, text, thoughts } = await phone.ask({
    ...(await placeFor(name)),
    content: "Count to 20",
    reasoningEffort: "low",
  });
  // Joined without a separator, the pieces must give exactly the card's text: one lost, doubled or
  // out of order fails here.
  expect(card).toMatchObject({ status: "done", assistantMessage: text.join(""), reasoningMessage: thoughts.join("") });
  // The dot matches no line break, so the numbers must stand on one line.
  expect(card.assistantMessage).toMatch(/^1 2 3 .* 19 20$/);
  expect(card.reasoningMessage).not.toBe("");
});

// In a browser, because the backend must permit every header that the client library adds for files and tools.
test.each(["OpenAI", "Claude", "Gemini", "豆包"])("%s searches the web and reads files", async (name) => {
  const readsPdfs = name !== "豆包";
  const files = readsPdfs ? [photo, paper] : [photo];
  const { card } = await phone.ask({ ...(await placeFor(name)), content: "What are these?", files, webSearch: true });
  // 40 × 30 is the size that pngFile was given for boat.png above.
  expect(card.assistantMessage).toContain("| PNG | 24 B | 40 × 30 |");
  if (readsPdfs) expect(card.assistantMessage).toContain("| PDF | 400 B |");
  expect(card.sources).not.toEqual([]);
});
