/*
 * Checks the parts of dictation that need no microphone, socket or page: the bytes of a WAV file,
 * the exchange of live text within a draft, and the reading and writing of live service messages.
 * Each test looks only at returned values or thrown errors.
 */
import { expect, test } from "vitest";
import { appendDictation, replaceDictation } from "./dictated-text.ts";
import { dictationSampleRate, encodeWav } from "./encode-wav.ts";
import { openingMessage, readLiveMessage } from "./live-messages.ts";

test("a recording becomes a WAV file that players know, and two minutes of it at the most", async () => {
  // One second is 48,000 bytes. With the 2 extra bytes and the 44 of the header the file has
  // 48,046, and its last sample starts at 48,044.
  const second = new Uint8Array(2 * dictationSampleRate).fill(7);
  const recording = encodeWav([second, second.subarray(0, 2)]);
  const file = Buffer.from(await recording.arrayBuffer());
  expect([recording.type, file.length, file.readInt16LE(48_044)]).toEqual(["audio/wav", 48_046, 0x0707]);
  expect(file.subarray(0, 44).toString("hex")).toBe(
    "52494646a6bb000057415645666d74201000000001000100c05d000080bb00000200100064617461" + "82bb0000",
  );
  // 121 seconds would be 5,808,000 bytes of audio; what goes beyond 120 seconds is cut off.
  expect(encodeWav(Array.from({ length: 121 }, () => second)).size).toBe(44 + 5_760_000);
});

// In the rows with "Hallo the" the user has corrected live text that was "Hello the". "Hello
// there" shares all nine characters with it, so only "re" is added and the correction stays.
// "Yellow tea" shares none, so the whole old text would have to be exchanged; the draft no longer
// ends with it and is left alone.
test.each([
  ["", "", "Hello", "Hello"],
  ["Dear Mei", "", "Hello", "Dear Mei\nHello"],
  ["Dear Mei ", "", "Hello", "Dear Mei Hello"],
  ["Dear Mei\nHello", "Hello", "Hallo there", "Dear Mei\nHallo there"],
  ["Dear Mei\nHallo the", "Hello the", "Hello there", "Dear Mei\nHallo there"],
  ["Dear Mei\nHallo the", "Hello the", "Yellow tea", "Dear Mei\nHallo the"],
  ["Dear Mei\nHello", "Hello", "", "Dear Mei\n"],
  ["Dear Mei", "", "", "Dear Mei"],
])("the draft %j with live text %j takes %j", (draft, previous, text, result) => {
  expect(replaceDictation(draft, previous, text)).toBe(result);
  if (!previous) expect(appendDictation(draft, text)).toBe(result);
});

test("live messages are read as far as they matter", () => {
  const transcription = "conversation.item.input_audio_transcription";
  for (const [message, meaning] of [
    [{ type: "ready" }, { type: "ready" }],
    [{ type: "session.updated", session: {} }, { type: "ready" }],
    [
      { type: `${transcription}.delta`, delta: "He" },
      { type: "delta", text: "He" },
    ],
    [{ type: `${transcription}.delta` }, null],
    [
      { type: `${transcription}.completed`, transcript: "" },
      { type: "completed", text: "" },
    ],
    [{ type: `${transcription}.failed` }, { type: "failed" }],
    [{ type: "error" }, { type: "failed" }],
    [{ type: "session.created" }, null],
  ] as const) {
    expect(readLiveMessage(JSON.stringify(message)), message.type).toEqual(meaning);
  }
  // Not a string, not valid JSON, and too long: the padding alone reaches the limit of 512,000
  // characters, and the JSON around it goes beyond.
  for (const data of [new ArrayBuffer(2), "{", JSON.stringify({ type: "ready", padding: "a".repeat(512_000) })]) {
    expect(() => readLiveMessage(data)).toThrow("Invalid live transcription");
  }
});

test("a live session begins with the account or with its settings, never both", () => {
  const authentication = { token: "token", client: "client", version: "0.5.11" };
  const url = "wss://speech.example.com";
  expect(JSON.parse(openingMessage({ url, configure: false, authentication }))).toEqual({
    type: "authenticate",
    ...authentication,
  });
  const update = JSON.parse(openingMessage({ url, configure: true, protocols: [] }));
  expect(update).toMatchObject({ type: "session.update", session: { audio: { input: { turn_detection: null } } } });
});
