import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createModelProxy } from "#emulators/backend/model-proxy/model-proxy.ts";
import { createModelHost } from "#emulators/models/model-host.ts";
import { noWait } from "#emulators/models/pace.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { serveNetwork } from "#emulators/network/serve-network.ts";
import type { ProviderConfig } from "#engine/models/provider-config.ts";
import { backendBaseUrl } from "#engine/shared/build-settings.ts";
import { encodeBase64 } from "#engine/shared/bytes.ts";
import { openAiLiveDictation } from "./live-credentials.ts";
import { builtInDoubaoDictationModel, maxDictationAudioBytes } from "./speech-models.ts";
import { type DictationRecording, transcribeBuiltIn, transcribeWithProvider } from "./transcribe.ts";

let network: InProcessNetwork;
beforeEach(() => {
  const proxy = createModelProxy({ callerOf: () => null, pace: noWait });
  const user = { role: "authenticated", userId: "u1", email: "mei@example.com", claims: {} } as const;
  // The proxy gets the part of the URL after "/model-proxy", so ".../model-proxy/dictation"
  // arrives as "/dictation".
  const handle = (request: Request) => proxy.handle(request, request.url.split("/model-proxy")[1] ?? "", user);
  network = createNetwork([
    { name: "proxy", origins: [new URL(backendBaseUrl).origin], handle },
    createModelHost({ pace: noWait, standsInForVendors: true }),
  ]);
});
afterEach(() => vi.useRealTimers());

/**
 * 9,000 bytes divide by three, so this Base64 has no padding. The codec parameter makes each
 * upload depend on its removal.
 */
const webm: DictationRecording = { audio: encodeBase64(new Uint8Array(9_000)), mimeType: "audio/webm;codecs=opus" };
const spokenWav = (): DictationRecording => {
  // A 44-byte WAV header, then sound data filled with one value. The sample rate, 24,000, sits at
  // byte 24 in little-endian order. The 96,044 bytes leave two over after division by three, so
  // this Base64 ends in one "=".
  const bytes = Buffer.alloc(44 + 96_000, 60);
  bytes.write("RIFF");
  bytes.writeUInt32LE(24_000, 24);
  return { audio: bytes.toString("base64"), mimeType: "audio/wav" };
};
const openAi: ProviderConfig = { id: "own", type: "openai", name: "Mine", apiKey: "sk-secret", models: [] };
const mistral: ProviderConfig = { ...openAi, type: "openai-compatible", baseUrl: "https://api.mistral.ai/v1" };

const builtIn = (model: string, recording = webm) => transcribeBuiltIn("token", model, recording, network);
const byProvider = (provider: ProviderConfig | undefined, model: string, recording = webm) =>
  transcribeWithProvider(provider, model, recording, network);
/**
 * Answers one request, whatever its address. A case that sends nothing would leave its fault to
 * the next case.
 */
const refuseWith = (status: number, body: unknown = {}) =>
  network.faults.add({ match: {}, times: 1, response: { status, body } });

test("recordings become text by every road", async () => {
  expect(await builtIn("")).toContain("sample");
  expect(await builtIn(builtInDoubaoDictationModel, spokenWav())).toContain("示例");
  expect(await byProvider(openAi, "gpt-transcribe")).toContain("sample");
  expect(await byProvider(mistral, "voxtral-mini-transcribe-3-0")).toContain("sample");
  // Requests are listed in the order of the calls above: the built-in upload, Doubao (skipped
  // here), then the user's own provider.
  const [upload, , own] = network.faults.received();
  expect(upload?.body).toMatch(/name="file"; filename="recording\.webm"\r\nContent-Type: audio\/webm\r\n/);
  // The model was passed as an empty string, so this is the fallback name.
  expect(upload?.body).toMatch(/name="model"\r\n\r\ngpt-transcribe\r\n/);
  expect(upload?.headers).toMatchObject({ authorization: "Bearer token", "x-mossferry-version": expect.any(String) });
  expect(own?.headers).toMatchObject({ authorization: "Bearer sk-secret" });
  // The app's own headers are for the backend and must not reach a vendor.
  expect(own?.headers).not.toHaveProperty("x-mossferry-version");
});

test("what cannot be written down is never sent", async () => {
  const unusable = { ...openAi, baseUrl: "https://speech.example.com/v1" };
  await expect(byProvider(undefined, "")).rejects.toThrow("Configure a supported speech API provider");
  await expect(byProvider(unusable, "")).rejects.toThrow("Configure a supported speech API provider");
  await expect(byProvider(openAi, builtInDoubaoDictationModel)).rejects.toThrow("Select built-in Doubao dictation");
  await expect(byProvider(mistral, "gpt-transcribe")).rejects.toThrow("Select a Mistral transcription model");
  // The recording is WebM, and the Doubao road takes WAV alone.
  await expect(builtIn(builtInDoubaoDictationModel)).rejects.toThrow("Invalid or oversized WAV recording.");
  // An unlisted media type and a line break fail the first checks. Five characters are all valid,
  // but the fifth carries 6 bits, too few for a byte, so decoding fails. Empty audio passes as
  // Base64 and is stopped by the size check, hence its other message.
  for (const [change, message] of [
    [{ mimeType: "audio/ogg" }, "Invalid or"],
    [{ audio: "QUJD\nREVG" }, "Invalid or"],
    [{ audio: "QUJDR" }, "Invalid or"],
    [{ audio: "" }, "Empty or"],
  ] as const) {
    await expect(builtIn("", { ...webm, ...change })).rejects.toThrow(`${message} oversized audio recording.`);
  }
  // Covers all the refusals above: each came before a request was made.
  expect(network.faults.received()).toEqual([]);
});

test("the longest recording is sent whole, and one byte more is not", async () => {
  const sizes: number[] = [];
  const fetch = async (_: unknown, init?: RequestInit) => {
    const file = init?.body instanceof FormData ? init.body.get("file") : null;
    if (file instanceof File) sizes.push(file.size);
    return Response.json({ text: " Hello " });
  };
  const send = (size: number) =>
    transcribeBuiltIn("token", "", { ...webm, audio: Buffer.alloc(size).toString("base64") }, { fetch });
  expect(await send(maxDictationAudioBytes)).toBe("Hello");
  // The extra byte still fits the limit on Base64 length, so it is the exact check of the decoded
  // file that answers.
  await expect(send(maxDictationAudioBytes + 1)).rejects.toThrow("Empty or oversized");
  expect(sizes).toEqual([maxDictationAudioBytes]);
});

test("a refusal says what to do about it", async () => {
  const doubao = () => builtIn(builtInDoubaoDictationModel, spokenWav());
  const own = () => byProvider(openAi, "");
  // The content is a valid string, so the finish reason alone tells that the text is incomplete.
  const cut = { choices: [{ finish_reason: "length", message: { content: "Half of" } }] };
  // The same status can mean different things: 402 is a spent allowance on the built-in roads, but
  // a plain HTTP failure at the user's provider. The text of 100,001 characters is one over the
  // limit.
  for (const [ask, status, body, message] of [
    [builtIn, 402, {}, "账号可用额度不足"],
    [builtIn, 503, {}, "内置语音服务尚未配置"],
    [builtIn, 404, {}, "内置语音接口不可用"],
    [own, 404, {}, "听写模型或接口不可用"],
    [own, 402, {}, "Speech recognition failed (HTTP 402)."],
    [own, 200, "<html>", "Invalid speech recognition response."],
    [own, 200, { text: "a".repeat(100_001) }, "Invalid speech recognition response."],
    [doubao, 402, {}, "账号可用额度不足"],
    [doubao, 500, {}, "豆包听写失败（HTTP 500）"],
    [doubao, 200, cut, "录音转写超出长度限制"],
    [doubao, 200, { choices: [] }, "Invalid speech recognition response."],
  ] as const) {
    refuseWith(status, body);
    // The second argument of expect names the failing case, as the loop has no test titles.
    await expect(ask(""), message).rejects.toThrow(message);
  }
});

test("a service that never answers is given up, even where the request itself cannot be", async () => {
  // Must come before the call, or the timeout would be set on the real clock.
  vi.useFakeTimers();
  // This fetch ignores its abort signal, so the timeout has to end the wait by itself. The catch
  // is attached at once, so that the rejection is handled when it comes while the clock advances.
  const outcome = transcribeBuiltIn("token", "", webm, { fetch: () => new Promise(() => undefined) }).catch(String);
  await vi.advanceTimersByTimeAsync(90_000);
  expect(await outcome).toContain("Request timed out");
});

test("a key follows no redirect, and shows in no error", async () => {
  // A real server is needed here, because following or refusing a redirect is the work of the
  // platform's fetch.
  const served = await serveNetwork([createModelHost({ pace: noWait, standsInForVendors: true })]);
  onTestFinished(() => served.close());
  const toServed: typeof fetch = (input, init) => fetch(String(input).replace("https://", `${served.url}/`), init);
  served.faults.add({
    match: { path: "/v1/audio" },
    response: { status: 307, headers: { location: `${served.url}/models.mossferry.test/openai/v1/elsewhere` } },
  });
  await expect(transcribeWithProvider(openAi, "", webm, { fetch: toServed })).rejects.toThrow(TypeError);
  // The redirect points back to this server, so following it would show up as a second request.
  expect(served.faults.received()).toHaveLength(1);
  // A line break cannot be part of a header value, so this key cannot be sent as a bearer token.
  const mistyped = { ...openAi, apiKey: "sk-secret\nsk-other" };
  await expect(transcribeWithProvider(mistyped, "", webm, { fetch: toServed })).rejects.toThrow(/^This API key holds/);
});

test("a live session gets a secret of its own in place of the key", async () => {
  const credentials = await openAiLiveDictation(openAi, network);
  expect(credentials).toEqual({
    url: "wss://api.openai.com/v1/realtime?intent=transcription",
    configure: true,
    protocols: ["realtime", expect.stringMatching(/^openai-insecure-api-key\.ek_/)],
  });
  // A provider that can transcribe recordings is not enough for a live session.
  await expect(openAiLiveDictation(mistral, network)).rejects.toThrow("Configure an OpenAI API provider");
  refuseWith(401);
  await expect(openAiLiveDictation(openAi, network)).rejects.toThrow("connection failed (HTTP 401).");
  // The secret becomes part of a WebSocket subprotocol name, which can be neither missing nor
  // contain a space.
  for (const value of ["", "no protocol", undefined]) {
    refuseWith(200, { value });
    await expect(openAiLiveDictation(openAi, network)).rejects.toThrow("Invalid speech session credential.");
  }
});
