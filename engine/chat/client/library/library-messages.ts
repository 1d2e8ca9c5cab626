import type { FilePart as LibraryFilePart, ModelMessage } from "ai";
import { encodeLargeBase64 } from "#engine/shared/bytes.ts";
import type { ChatMessage, FilePart } from "../model-turn.ts";

/** A conversation without system messages, as the client library takes it. */
export const toLibraryMessages = (messages: readonly ChatMessage[]): Promise<ModelMessage[]> =>
  Promise.all(
    messages.map(async ({ role, content }) => ({
      role: role === "assistant" ? "assistant" : "user",
      content:
        typeof content === "string"
          ? content
          : await Promise.all(content.map((part) => (part.type === "file" ? encodeFile(part) : part))),
    })),
  );

/** The library would encode the bytes in one go, and freeze the page for a second with the files of a large turn. */
const encodeFile = async (file: FilePart): Promise<LibraryFilePart> => ({
  ...file,
  data: { type: "data", data: await encodeLargeBase64(file.data) },
});
