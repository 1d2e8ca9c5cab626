/*
 * Checks, through emulated phones and emulated model vendors, what the app does with a provider
 * that the user set up. The first tests share one phone and call the page's `api` themselves; from
 * `sitDown` on, each run has a phone of its own and goes through the screen. All of them share one
 * world, so faults and recorded requests pile up there and are told apart by host, path or words
 * in the body. The memory test also needs the provider that the first test saved, so the order
 * counts.
 */
import type { Locator } from "playwright-core";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { pdfFile, pngFile } from "#engine/context/attachments/testing/sample-files.ts";
import { genericModelErrorMessage } from "#engine/language/failures/turn-failures.ts";
import { openWorld, type Phone, type World } from "./whole-app.ts";

let world: World;
let phone: Phone;
beforeAll(async () => {
  world = await openWorld();
  phone = await world.openPhone();
  await phone.signIn("New account");
});
afterAll(() => world.close());

const photo = { name: "boat.png", mimeType: "image/png", buffer: Buffer.from(pngFile(40, 30)) };
const paper = { name: "tides.pdf", mimeType: "application/pdf", buffer: Buffer.from(pdfFile(400)) };

// The two flags say both what is asked for and what must come back. `path` ends the base URL and
// later picks out the requests, so no two rows may share one.
test.each([
  { type: "openai", path: "openai/v1", model: "gpt-6-luna", searches: true, readsPdfs: true },
  { type: "anthropic", path: "anthropic/v1", model: "claude-haiku-5-5", searches: true, readsPdfs: true },
  { type: "google", path: "gemini/v1beta", model: "gemini-3.8-flash", searches: true, readsPdfs: true },
  { type: "openai-compatible", path: "zhipu/api/paas/v4", model: "glm-5.3", searches: false, readsPdfs: false },
  { type: "ollama", path: "ollama/v1", model: "qwen3", searches: false, readsPdfs: false },
] as const)(
  "with the user's own key, $type thinks, searches and reads files",
  async ({ type, path, model, searches, readsPdfs }) => {
    const baseUrl = `https://models.mossferry.test/${path}`;
    // The callback runs in the page and sees nothing of this scope, so the request goes in as an
    // argument. Only the two ids come back, named so that they can be spread into the question.
    const place = await phone.page.evaluate(
      async (request) => ({
        providerId: (await api.provider.save(request)).id,
        canvasId: (await api.canvas.create()).id,
      }),
      { type, baseUrl, name: type, apiKey: `sk-${type}`, models: [model] },
    );
    const files = readsPdfs ? [photo, paper] : [photo];
    const question = { ...place, model, parentId: null, content: "What are these?", files };
    const { card, thoughts, text } = await phone.ask({ ...question, webSearch: searches, reasoningEffort: "high" });
    // The pieces that arrived while streaming, put together, must equal the stored card. A piece
    // that was lost, doubled or out of order would show here.
    expect(card).toMatchObject({
      status: "done",
      assistantMessage: text.join(""),
      reasoningMessage: thoughts.join(""),
    });
    expect(card.assistantMessage).toContain("| PNG | 24 B | 40 × 30 |");
    if (readsPdfs) expect(card.assistantMessage).toContain("| PDF | 400 B |");
    // Sources must appear exactly where a search was asked for: the last two rows fail if any turn
    // up.
    expect([card.reasoningMessage !== "", card.sources.length > 0]).toEqual([true, searches]);
    // "these" comes from the question and leaves out requests that do not quote it.
    const received = world.network.faults
      .received({ host: "models", path })
      .filter(({ body }) => body.includes("these"));
    // The canvas may have asked for its title by now.
    const withKey = received.map(({ headers }) => JSON.stringify(headers).includes(`sk-${type}`));
    // The set shrinks any number of equal results to one. A single request without the key gives
    // two entries, and no request at all gives an empty list, so both fail.
    expect([...new Set(withKey)]).toEqual([true]);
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
  // The refusal repeats the key word for word, so an error text passed on as it came would give it
  // away.
  const body = { error: { message: `Incorrect API key provided: ${apiKey}` } };
  // Without the header, a browser's own fetch would hide the answer from the page, status and all,
  // and the case would be a broken connection instead of a refusal.
  const response = { status: 401, body, headers: { "access-control-allow-origin": "*" } };
  world.network.faults.add({ match: { host: "models", path: "/quoting/" }, response });

  const { card } = await phone.ask({ ...place, model, parentId: null, content: "Hello" });
  // The connection test is a second way for the vendor's text to reach the user, so it must give
  // the same general message as the card.
  const tested = await phone.page.evaluate(({ id, model }) => api.provider.test(id, model), {
    id: place.providerId,
    model,
  });
  expect([card.error, tested.message]).toEqual([genericModelErrorMessage, genericModelErrorMessage]);
  const trace = async () => (await phone.files()).get("diagnostics.log");
  // The dots stay within one line, while `[\s\S]*` crosses lines to a later event. Waiting for
  // both events matters to the next check: a log that has not yet recorded the refusal would lack
  // the key for the wrong reason.
  await expect.poll(trace).toMatch(/"event":"response_headers".*"status":401[\s\S]*"event":"failed"/);
  expect(JSON.stringify([await phone.workspace(), await trace(), phone.printed])).not.toContain(apiKey);
});

test("what the user tells on one canvas is known on another", async () => {
  const { page } = phone;
  const providerId = await page.evaluate(async () => {
    await api.settings.set({ chatMemoryEnabled: true });
    // The first test named each provider after its type, so this finds the one from its "openai"
    // row.
    return (await api.provider.list()).find(({ name }) => name === "openai")?.id ?? "";
  });
  // Each telling gets a canvas of its own with no parent card, so the second answer cannot draw on
  // the first conversation.
  const tell = async (content: string) => {
    const { id: canvasId } = await page.evaluate(() => api.canvas.create());
    return await phone.ask({ canvasId, parentId: null, content, providerId, model: "gpt-6-luna" });
  };
  const { card } = await tell("My name is Anna and I live in Bergen.");
  const memories = () => page.evaluate((canvasId) => api.memory.list(canvasId), card.canvasId);
  // Memories may be written after the answer is done. Asking sooner could put the second question
  // before there is anything to remember.
  await expect.poll(async () => JSON.stringify(await memories())).toContain("Bergen");
  const answer = await tell("Where do I live?");
  expect(answer.card.assistantMessage).toContain("Bergen");
});

/** A new user who has only the screen. */
const sitDown = async (screen: "phone" | "wide") => {
  const own = await world.openPhone("android", { screen });
  await own.signIn("New account");
  const { page } = own;
  // Registered with the running test, so the page closes after a failure too. `sitDown` must
  // therefore be called inside a test.
  onTestFinished(() => page.close());
  const press = (control: Locator) => (screen === "phone" ? control.tap() : control.click());
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const panel = page.locator(".settings-panel");
  // One locator serves adding and editing, since the dialog's title changes between the two.
  const editor = page.getByRole("dialog", { name: /^(?:Add|Edit) provider$/ });
  const status = editor.getByRole("status");
  return {
    phone: own,
    page,
    panel,
    editor,
    press,
    button,
    openSettings: async () => {
      if (screen === "phone") await press(page.locator(".mobile-menu-button"));
      // The ending is matched instead of the whole name because the language test comes back here
      // after switching to Chinese.
      await press(page.getByRole("button", { name: /\/ API (?:keys|Key)\)$/ }));
      await panel.waitFor();
    },
    testConnection: async () => {
      await press(button("Save and test connection"));
      // The status element counts only once it carries a tone, so a text without one is not taken
      // for the result.
      await status.and(page.locator("[data-tone]")).waitFor();
      return await status.innerText();
    },
    chooseProvider: async (name: string) => {
      await press(page.getByRole("combobox", { name: "Model provider" }));
      // The user's own come after the built-in ones of the same name.
      await press(page.getByRole("option", { name, exact: true }).last());
    },
    send: async (message: string) => {
      await page.getByPlaceholder("Type a message…").fill(message);
      await press(page.locator(".composer-shell").getByRole("button", { name: "Send", exact: true }));
    },
  };
};

/**
 * A vendor as the tests need it: `preset` is the option to select and also makes the key and the
 * message unique, `name` is what the provider chooser shows, and `host` is where the request must
 * arrive.
 */
interface Vendor {
  readonly preset: string;
  readonly name: string;
  readonly host: string;
  /** What the preset leaves open. */
  readonly fields?: Readonly<Record<string, string>>;
}

/**
 * Each vendor is tried on one of the two screens only, which covers them all without running each
 * twice.
 */
const vendors: Readonly<Record<"phone" | "wide", readonly Vendor[]>> = {
  phone: [
    { preset: "openai", name: "OpenAI", host: "api.openai.com" },
    { preset: "google", name: "Google Gemini", host: "generativelanguage.googleapis.com" },
    { preset: "ark", name: "Volcengine Ark", host: "ark.cn-beijing.volces.com" },
    { preset: "zhipu", name: "Zhipu GLM", host: "open.bigmodel.cn", fields: { "Model list": "glm-5.3" } },
  ],
  wide: [
    { preset: "anthropic", name: "Anthropic", host: "api.anthropic.com" },
    { preset: "openrouter", name: "OpenRouter", host: "openrouter.ai", fields: { "Model list": "openai/gpt-6-luna" } },
    { preset: "moonshot", name: "Moonshot", host: "api.moonshot.cn", fields: { "Model list": "kimi-k3" } },
    {
      preset: "ollama",
      name: "Ollama",
      host: "models.mossferry.test",
      fields: { "Base URL": "https://models.mossferry.test/ollama/v1" },
    },
  ],
};

test.each(["phone", "wide"] as const)(
  "on a %s screen, vendors are added, tested, chosen, and answer",
  async (screen) => {
    const { phone, page, panel, editor, press, button, openSettings, testConnection, chooseProvider, send } =
      await sitDown(screen);
    await openSettings();
    for (const { preset, fields = {} } of vendors[screen]) {
      await press(button("+ Add"));
      await editor.getByLabel("Vendor (presets").selectOption(preset);
      // For "zhipu" this fills "Model list" with "glm-5.3" and then "API Key" with
      // "sk-secret-zhipu"; a preset without open fields gets the key alone.
      for (const [label, text] of Object.entries({ ...fields, "API Key": `sk-secret-${preset}` })) {
        await editor.getByLabel(label).fill(text);
      }
      expect(await testConnection(), preset).toBe("Connected");
      // Once saved, the key is gone from the form, and it must not return when the provider is
      // opened again below.
      expect(await editor.getByLabel("API Key").inputValue()).toBe("");
      await press(editor.getByText("Close"));
    }
    await press(button("Edit").first());
    expect(await editor.getByLabel("API Key").inputValue()).toBe("");
    expect(await phone.accessibilityFaults()).toEqual([]);
    // The common start "sk-secret" finds the key of any vendor. Text typed into a field need not
    // show in the page's HTML, which is why the fields were read separately.
    expect((await page.content()) + (await phone.pageStorage()) + phone.printed).not.toContain("sk-secret");
    await press(editor.getByText("Close"));
    await press(panel.getByRole("button", { name: "Close" }));

    // Choosing starts only when all vendors are there, so a mix-up between them would send the
    // wrong key or reach the wrong host.
    for (const { preset, name, host } of vendors[screen]) {
      await chooseProvider(name);
      await send(`Repeat after me: ahoy ${preset}`);
      // The question itself starts with "Repeat" and earlier answers name another preset, so only
      // the new answer fits.
      await page.locator(".node-detail .markdown-body", { hasText: new RegExp(`^ahoy ${preset}`, "i") }).waitFor();
      // The last request is the chat's; the connection test may have posted to the same host
      // before.
      const asked = world.network.faults.received({ host, method: "POST" }).at(-1);
      expect(JSON.stringify(asked?.headers)).toContain(`sk-secret-${preset}`);
    }
  },
);

test("the connection test tells a wrong key from an unreachable provider", async () => {
  const { phone, page, panel, editor, press, button, openSettings, testConnection, chooseProvider, send } =
    await sitDown("phone");
  // Being visible is checked first, because waiting for something to vanish would also succeed if
  // it had never been open.
  const pressBack = async (closed: Locator) => {
    expect(await closed.isVisible()).toBe(true);
    await page.evaluate(() => window.emulatedPhone.pressBack());
    await closed.waitFor({ state: "detached" });
  };
  await openSettings();
  await panel.getByLabel("System prompt").fill("Talk like a pirate.");
  await press(panel.locator(".system-prompt").getByRole("button"));
  await press(button("+ Add"));
  world.network.faults.add({ match: { host: "models", path: "/gone/" }, drop: "before" });
  await editor.getByLabel("Name").fill("Work");
  await editor.getByLabel("Base URL").fill("https://models.mossferry.test/gone/v1");
  await editor.getByLabel("API Key").fill("sk-right");
  expect(await testConnection()).toMatch(/^The model request failed\..*\sThe provider could not be reached/);

  // The same provider is edited further, still named "Work". Without a base URL its requests go to
  // api.openai.com, as the end of the test shows.
  await editor.getByLabel("Base URL").fill("");
  await editor.getByLabel("API Key").fill("wrong");
  expect(await testConnection()).toContain("The API key was not accepted");
  expect(await phone.accessibilityFaults()).toEqual([]);
  await pressBack(editor);
  // Closing the editor must put the focus back on the entry it belonged to.
  expect(await panel.locator("li:focus-within").innerText()).toMatch(/^Work/);
  await pressBack(panel);

  await chooseProvider("Work");
  await send("Who goes there?");
  expect(await page.locator(".node-detail").getByRole("alert").innerText()).toMatch(/^The model request failed/);
  // "goes" is from the chat message and so leaves out the connection test's requests. Even a
  // refused chat must have carried the system prompt.
  const asked = world.network.faults.received({ host: "api.openai.com" }).filter(({ body }) => body.includes("goes"));
  expect(asked[0]?.body).toContain("Talk like a pirate.");
});

test.each(["phone", "wide"] as const)("on a %s screen, language and theme change at once and stay", async (screen) => {
  const { phone, page, panel, press, button, openSettings } = await sitDown(screen);
  const look = () => page.locator("html").evaluate(({ lang, dataset }: HTMLElement) => [lang, dataset.theme]);
  await openSettings();
  // Agents have the same choice, further up.
  await press(panel.getByText("Use Mossferry memory").last());
  await panel.getByLabel("Chat memory provider").selectOption({ label: "Claude" });
  const help = button("About memory modes").last();
  // The help opens by touch on a phone and by hovering with a mouse, but Escape has to close it in
  // both cases.
  await (screen === "phone" ? help.tap() : help.hover());
  await panel.getByRole("note").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await page.keyboard.press("Escape");
  await panel.getByRole("note").waitFor({ state: "detached" });

  // Pressing Tab on the panel's last button must lead round to "Close" and not out to the page
  // behind.
  await panel.getByRole("button").last().press("Tab");
  expect(await page.locator(":focus").getAttribute("aria-label")).toBe("Close");

  await panel.getByLabel("Theme").selectOption("light");
  await panel.getByLabel("Interface language").selectOption("zh-CN");
  expect(await look()).toEqual(["zh-CN", "light"]);
  expect(await phone.accessibilityFaults()).toEqual([]);

  // The account must have the new language before the page's own copy is removed; otherwise the
  // restart could come too early and find the old one.
  await expect.poll(() => page.evaluate(() => api.settings.get())).toMatchObject({ language: "zh-CN" });
  // The page remembers both for its next start, and would hide it if the account did not.
  await page.evaluate(() => ["mossferry.language", "mossferry.theme"].map((key) => localStorage.removeItem(key)));
  await phone.restart();
  await openSettings();
  expect(await look()).toEqual(["zh-CN", "light"]);
  expect(await panel.getByLabel("Chat 记忆 Provider").locator("option:checked").innerText()).toBe("Claude");
});
