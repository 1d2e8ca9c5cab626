import type { WebSocketPeer } from "#emulators/network/emulated-host.ts";
import type { Language } from "./mind/language.ts";
import { secondsOfSpeech, sentencesIn, transcribeFile, wordsIn } from "./mind/tasks/dictation.ts";
import { bytesOf, type Fields, parseFields } from "./read-json.ts";

/** The language that the device prefers: nothing in a recording tells it here. */
export const languageFor = (request: Request): Language =>
  /^zh/i.test(request.headers.get("accept-language") ?? "") ? "zh" : "en";

/** Answers an uploaded recording with its words. */
export const transcribeUpload = async (request: Request): Promise<Response> => {
  const form = await request.formData().catch(() => null);
  const file = form?.get("file");
  if (!(file instanceof File) || file.size === 0 || !form?.get("model")) {
    return Response.json({ error: { message: "A file and a model are needed" } }, { status: 400 });
  }
  return Response.json({ text: transcribeFile(await file.bytes(), languageFor(request)) });
};

const samplesPerSecond = 24_000;
const bytesPerSecond = samplesPerSecond * 2;
const transcription = "conversation.item.input_audio_transcription";

/** Writes down speech while it arrives, by the events of realtime transcription. `open` answers the client's first message. */
export const transcribeLive = (
  socket: WebSocketPeer,
  language: Language,
  open: (message: Fields) => Fields | null,
): void => {
  let isOpen = false;
  let heardBytes = 0;
  let hasSpeech = false;
  let written = "";
  const say = (message: Fields): void => socket.send(JSON.stringify(message));

  socket.onMessage((text) => {
    const message = parseFields(text);
    if (!isOpen) {
      const welcome = open(message);
      if (!welcome) {
        say({ type: "error", error: { type: "invalid_request_error", message: "The session could not be opened." } });
        socket.close(1008, "Not allowed");
        return;
      }
      isOpen = true;
      say(welcome);
    } else if (message.type === "input_audio_buffer.append") {
      const samples = bytesOf(message.audio);
      heardBytes += samples.length;
      hasSpeech ||= secondsOfSpeech({ samples, samplesPerSecond }) > 0;
      const words = hasSpeech ? wordsIn(heardBytes / bytesPerSecond, language) : "";
      if (words.length > written.length) say({ type: `${transcription}.delta`, delta: words.slice(written.length) });
      written = words;
    } else if (message.type === "input_audio_buffer.commit") {
      const transcript = hasSpeech ? sentencesIn(heardBytes / bytesPerSecond, language) : "";
      say({ type: `${transcription}.completed`, transcript });
    }
  });
};
