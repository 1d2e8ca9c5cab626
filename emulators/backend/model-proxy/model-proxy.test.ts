/*
 * Drives the proxy through its request handler and its socket entry, with built-in models that
 * answer without delay. A new proxy before each test gives a fresh budget, so amounts do not carry
 * over. The tests follow a call from its admission through the amount held back to the final
 * charge, then check refusals and recordings. The last one puts a second emulated network in the
 * vendors' place and inspects what reached it.
 */
import { afterAll, beforeEach, expect, test } from "vitest";
import { createModelHost } from "#emulators/models/model-host.ts";
import { noWait } from "#emulators/models/pace.ts";
import type { WebSocketPeer } from "#emulators/network/emulated-host.ts";
import { type EmulatedNetwork, serveNetwork } from "#emulators/network/serve-network.ts";
import { builtInProviders } from "#engine/models/built-in/provider-table.ts";
import { validateModelCatalog } from "#engine/models/catalog/catalog-format.ts";
import { adoptCachedCatalog } from "#engine/models/catalog/model-catalog.ts";
import { buildManagedProvider } from "#engine/models/providers/managed-providers.ts";
import type { Caller } from "../backend-types.ts";
import { createModelProxy, type ModelProxy, type ModelProxyOptions } from "./model-proxy.ts";
import { vendorsWithKeys } from "./vendor-keys.ts";

const user: Caller = { role: "authenticated", userId: "u1", email: "mei@example.com", claims: {} };
/**
 * The options come last, so a test can replace the defaults, as the one with vendor keys does.
 */
const open = (options: Partial<ModelProxyOptions> = {}): ModelProxy =>
  createModelProxy({ callerOf: (token) => (token === "account-token" ? user : null), pace: noWait, ...options });

let proxy: ModelProxy;
beforeEach(() => {
  proxy = open();
});

/**
 * The account's token, the cookie and the version header are sent along on purpose: the last test
 * checks that no vendor receives them. The caller is handed over separately, so passing null makes
 * a request without an account, whatever its headers say. A form goes in as it is, because Request
 * then writes the multipart boundary itself.
 */
const ask = (path: string, body?: unknown, caller: Caller | null = user, version = "0.5.11"): Promise<Response> =>
  proxy.handle(
    new Request(`https://harbour.mossferry.test/functions/v1/model-proxy${path}`, {
      method: body === undefined ? "GET" : "POST",
      headers: {
        authorization: "Bearer account-token",
        "x-goog-api-key": "account-token",
        cookie: "session=1",
        "x-mossferry-version": version,
        "anthropic-version": "2023-06-01",
      },
      body: body instanceof FormData ? body : JSON.stringify(body),
    }),
    path,
    caller,
  );

const messages = [{ role: "user", content: "Hi" }];
/**
 * One streamed call for each vendor, in that vendor's own format. Gemini's has its model and the
 * wish to stream in the path, so its body holds neither.
 */
const calls = {
  "/deepseek/chat/completions": { model: "deepseek-flash", messages, stream: true },
  "/ark/responses": {
    model: "doubao-seed-2-0-lite-260215",
    input: "Hi",
    tools: [{ type: "web_search" }],
    stream: true,
  },
  "/openai/responses": { model: "gpt-6-astra", input: "Hi", stream: true },
  "/anthropic/messages": { model: "claude-opus-5-5", max_tokens: 4_096, messages, stream: true },
  "/gemini/models/gemini-4-argon:streamGenerateContent?alt=sse": {
    contents: [{ role: "user", parts: [{ text: "Hi" }] }],
  },
};

test("access asks for a current version and for nobody's name, everything else for an account", async () => {
  expect(await (await ask("/access", undefined, null)).json()).toEqual({ allowed: true });
  expect((await ask("/budget", undefined, null)).status).toBe(401);
  expect((await ask("/openai/catalog", undefined, { role: "anon" })).status).toBe(401);
  // Versions compare number by number: 0.5.11 is older than 0.10.0 because 5 is less than 10,
  // though as plain text it would come later.
  proxy.oldestVersion = "0.10.0";
  expect((await ask("/access", undefined, null)).status).toBe(426);
  expect((await ask("/access", undefined, null, "0.10.0")).status).toBe(200);
});

test("the app accepts every menu, and finds models in it for each built-in provider", async () => {
  for (const entry of builtInProviders) {
    const { catalog } = await (await ask(`/${entry.slug}/catalog`)).json();
    // Equal lengths mean that the app's validation dropped no model from the menu.
    expect(validateModelCatalog(catalog, entry.slug)?.models, entry.name).toHaveLength(catalog.models.length);
    // Must come before the provider is built, which takes its models from the adopted menu.
    adoptCachedCatalog(entry, { baseUrl: entry.baseUrl, fetchedAt: 1, models: [], catalog });
    const { models } = buildManagedProvider(entry.id);
    expect(models.length, entry.name).toBeGreaterThan(0);
    // A provider with more than three fallback models must offer exactly four. For the others the
    // line compares 4 with 4 and asks nothing.
    expect(entry.fallbackModels.length > 3 ? models.length : 4, entry.name).toBe(4);
  }
});

test.each(Object.entries(calls))("%s holds an amount back, streams, and charges the use", async (path, body) => {
  const response = await ask(path, body);
  expect(response.headers.get("content-type")).toContain("text/event-stream");
  // The response is here but its body has not been read, so the amount is still held and nothing
  // is charged. Reading to the end below settles it.
  expect(proxy.budgets.of("u1")).toMatchObject({ usedMicro: 0, reservedMicro: expect.any(Number) });
  expect(proxy.budgets.of("u1").reservedMicro).toBeGreaterThan(1_000);
  expect(await response.text()).toContain("data: ");
  const after = await (await ask("/budget")).json();
  expect(after).toMatchObject({ userId: "u1", limitMicro: 10_000_000, reservedMicro: 0 });
  expect(after.usedMicro).toBeGreaterThan(10);
  expect(after.usedMicro).toBeLessThan(50_000);
});

test("a reader who leaves early pays for the question and gets the rest back", async () => {
  const response = await ask("/openai/responses", calls["/openai/responses"]);
  // No token count has been read at this point, so the charge cannot come from the vendor's
  // report, and yet it must not be zero.
  await response.body?.cancel();
  const { usedMicro, reservedMicro } = proxy.budgets.of("u1");
  expect(reservedMicro).toBe(0);
  expect(usedMicro).toBeGreaterThan(0);
});

// The limit is 10,000,000. With all of it used nothing is left, which is the first refusal; with
// 9,999,000 used, 1,000 are left, which is more than nothing but less than the call needs, which
// is the second.
test.each([
  [{ usedMicro: 10_000_000 }, {}, 402, "ACCOUNT_BUDGET_EXCEEDED"],
  [{ usedMicro: 9_999_000 }, {}, 402, "ACCOUNT_RESERVATION_EXCEEDED"],
  [{}, { tools: [{ type: "code_interpreter" }] }, 400, "HOSTED_TOOLS_UNAVAILABLE"],
  [{}, { service_tier: "priority" }, 400, "UNMETERED_OPTION"],
  // What a vendor says stays behind the proxy, but for the sentence that lets the app try again more simply.
  [{}, { model: "gpt-4o", reasoning: { effort: "low" } }, 400, undefined],
  [{}, { model: "nobody" }, 404, undefined],
])("with a budget of %j, %j is refused", async (budget, more, status, code) => {
  proxy.budgets.set("u1", budget);
  const before = proxy.budgets.of("u1");
  const response = await ask("/openai/responses", { ...calls["/openai/responses"], ...more });
  expect(response.status).toBe(status);
  // Where the table gives no code, the error must carry the general message and no code, so the
  // vendor's own words do not get through.
  expect((await response.json()).error).toEqual({
    message: code ?? "the upstream model request failed",
    ...(code && { code }),
  });
  // A refused call costs nothing and leaves nothing held back, even when it was the vendor that
  // refused it.
  expect(proxy.budgets.of("u1")).toEqual(before);
});

const recording = (name: string): FormData => {
  const form = new FormData();
  form.set("file", new File([new Uint8Array(20_000).fill(7)], "recording.webm", { type: "audio/webm" }));
  form.set("model", name);
  return form;
};

test("recordings become text by both roads", async () => {
  expect((await (await ask("/dictation", recording("gpt-transcribe"))).json()).text).toContain("a sample");
  // A WAV header takes 44 bytes, and the sample rate stands at offset 24. Only that and the
  // leading mark are written; the rest is filler.
  const wav = Buffer.alloc(44 + 96_000, 60);
  wav.write("RIFF");
  wav.writeUInt32LE(24_000, 24);
  const audio = { type: "input_audio", input_audio: { data: wav.toString("base64"), format: "wav" } };
  const content = [audio, { type: "text", text: "请逐字转写音频中的讲话内容。" }];
  const body = { model: "doubao-seed-2-1-lite-260915", stream: false, messages: [{ role: "user", content }] };
  const { choices } = await (await ask("/ark/chat/completions", body)).json();
  expect(choices[0]).toMatchObject({ finish_reason: "stop", message: { content: expect.stringContaining("示例") } });
});

/**
 * Kept outside the test so that the network is closed even when an expectation fails.
 */
let vendors: EmulatedNetwork | undefined;
afterAll(() => vendors?.close());

test("with a vendor's key the vendor answers, and never sees the account", async () => {
  vendors = await serveNetwork([createModelHost({ pace: noWait })]);
  // The emulated network takes the host's name as the first part of the path, so one local address
  // can serve several hosts.
  const address = `${vendors.url}/models.mossferry.test`;
  // Ark gets a key that the emulated vendor refuses, and one of the addresses ends in a slash
  // while the others do not; both forms have to work.
  proxy = open({
    realVendors: vendorsWithKeys({
      OPENAI_API_KEY: "openai-key",
      OPENAI_BASE_URL: `${address}/openai/v1`,
      ANTHROPIC_API_KEY: "anthropic-key",
      ANTHROPIC_BASE_URL: `${address}/anthropic/v1/`,
      ARK_API_KEY: "wrong",
      ARK_BASE_URL: `${address}/ark/api/v3`,
    }),
  });
  for (const path of ["/openai/responses", "/anthropic/messages"] as const) {
    expect(await (await ask(path, calls[path])).text(), path).toContain('"I d"');
  }
  expect((await (await ask("/dictation", recording("gpt-transcribe"))).json()).text).toContain("a sample");
  // This vendor refuses our key, which must not look like an expired sign-in.
  expect((await ask("/ark/responses", calls["/ark/responses"])).status).toBe(502);

  const sent: string[] = [];
  // Also resolved by an error or a close, so a failed dictation ends in a wrong list below and not
  // in a test that hangs.
  const { promise: done, resolve } = Promise.withResolvers<void>();
  let receive = (_: unknown): void => undefined;
  // Plays a client that reacts to what it hears: "ready" makes it send audio, the first text makes
  // it commit, and the completed text ends the test.
  const socket: WebSocketPeer = {
    send: (message) => {
      const { type } = JSON.parse(message);
      sent.push(type);
      if (type === "ready")
        receive({ type: "input_audio_buffer.append", audio: Buffer.alloc(48_000, 60).toString("base64") });
      if (type.endsWith("delta")) receive({ type: "input_audio_buffer.commit" });
      if (type.endsWith("completed") || type === "error") resolve();
    },
    close: () => resolve(),
    onMessage: (listener) => {
      receive = (message) => listener(JSON.stringify(message));
    },
    onClose: () => undefined,
  };
  // Must come before the first message, because opening the socket registers the listener that
  // receive calls; until then receive does nothing.
  proxy.openSocket(socket, new Request("https://harbour.mossferry.test/functions/v1/model-proxy/dictation/live"));
  // The socket is opened without a caller, so this message has to bring the token that callerOf
  // knows.
  receive({ type: "authenticate", token: "account-token", client: "c", version: "0.5.11" });
  await done;
  const transcription = "conversation.item.input_audio_transcription";
  // The exact list also shows that the vendor's "session.updated" reached the client as "ready".
  expect(sent).toEqual(["ready", `${transcription}.delta`, `${transcription}.completed`]);

  const received = vendors.faults.received({});
  // Two text calls, one recording, the call with the refused key and the live dictation make five.
  expect(received).toHaveLength(5);
  expect(JSON.stringify(received)).not.toMatch(/account-token|session=1|x-mossferry/);
});
