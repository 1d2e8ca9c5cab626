import type { WebSocketPeer } from "#emulators/network/emulated-host.ts";
import { languageOfRequest } from "#emulators/network/request-language.ts";
import { pickLanguage } from "#engine/language/language-store.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { bytesOf, type Fields, parseFields } from "./read-json.ts";

/** Writes down an uploaded recording. */
export const transcribeUpload = async (request: Request): Promise<Response> => {
  const form = await request.formData().catch(() => null);
  const file = form?.get("file");
  if (!(file instanceof File) || file.size === 0 || !form?.get("model")) {
    return Response.json({ error: { message: "A file and a model are needed" } }, { status: 400 });
  }
  return Response.json({ text: transcribeFile(await file.bytes(), languageOfRequest(request)) });
};

/** The words of a recorded file. Only WAV shows its length; for others it is judged by their size. */
export const transcribeFile = (bytes: Uint8Array, language: Language): string => {
  const isWav = Buffer.from(bytes.subarray(0, 4)).toString("latin1") === "RIFF" && bytes.length > 44;
  if (!isWav) return wordsAfter(bytes.length / compressedBytesPerSecond, language).trim();
  const samplesPerSecond = new DataView(bytes.buffer, bytes.byteOffset).getUint32(24, true);
  const samples = bytes.slice(44);
  return holdsSpeech(samples) ? wordsAfter(samples.length / 2 / samplesPerSecond, language).trim() : "";
};

const compressedBytesPerSecond = 6_000;

/** Writes down speech while it arrives, by the events of realtime transcription. `open` replies to the client's first message. */
export const transcribeLive = (
  socket: WebSocketPeer,
  language: Language,
  open: (message: Fields) => Fields | null,
): void => {
  let isOpen = false;
  let receivedBytes = 0;
  let hasSpeech = false;
  let written = "";
  const send = (message: Fields): void => socket.send(JSON.stringify(message));

  socket.onMessage((text) => {
    const message = parseFields(text);
    if (!isOpen) {
      const welcome = open(message);
      if (!welcome) {
        send({ type: "error", error: { type: "invalid_request_error", message: "The session could not be opened." } });
        socket.close(1008, "Not allowed");
        return;
      }
      isOpen = true;
      send(welcome);
    } else if (message.type === "input_audio_buffer.append") {
      const samples = bytesOf(message.audio);
      receivedBytes += samples.length;
      hasSpeech ||= holdsSpeech(samples);
      const words = hasSpeech ? wordsAfter(receivedBytes / liveBytesPerSecond, language) : "";
      if (words !== written) send({ type: `${transcription}.delta`, delta: words.slice(written.length) });
      written = words;
    } else if (message.type === "input_audio_buffer.commit") {
      send({ type: `${transcription}.completed`, transcript: written.trim() });
    }
  });
};

const transcription = "conversation.item.input_audio_transcription";
const liveBytesPerSecond = 24_000 * 2;

/** Nobody listens here, and the text says so. It comes as fast as one speaks, and begins anew for those who go on. */
const wordsAfter = (seconds: number, language: Language): string => {
  const sample = pickLanguage(
    language,
    "这是一段示例文字：模拟的听写不会听，只跟着你说话的快慢写。想写下自己的话，请设置服务商的密钥。",
    "This is a sample text: emulated dictation does not listen, it only writes as fast as you speak. For your own words, set a vendor's key. ",
  );
  const words = sample.match(/\p{Script=Han}{2}|[^\s\p{Script=Han}]+\s*|\p{Script=Han}/gu) ?? [];
  const count = Math.ceil(seconds * wordsPerSecond);
  return Array.from({ length: count }, (_, index) => words[index % words.length]).join("");
};

const wordsPerSecond = 2.5;

/** Whether 16-bit samples hold anything louder than a whisper. */
const holdsSpeech = (samples: Uint8Array): boolean => {
  const view = new DataView(samples.buffer, samples.byteOffset, samples.byteLength);
  for (let at = 0; at + 1 < samples.length; at += 2) if (Math.abs(view.getInt16(at, true)) > whisper) return true;
  return false;
};

const whisper = 200;
