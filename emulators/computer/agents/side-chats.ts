/*
 * Keeps the open side chats in memory and answers them with a canned text. Each request returns
 * the chat as it then stands. A sent message comes back at once as busy, and the answer is put
 * into the map by a timer, so the caller sees it only when it asks again.
 */
import type { SideChat } from "#engine/remote/commands/command-result.ts";
import type { RemoteCommand, SideChatRequest } from "#engine/remote/commands/envelope.ts";

/** Conversations beside a card. They end with the computer's app. */
export class SideChats {
  readonly #open = new Map<string, SideChat>();
  readonly #answerAfterMs: number;

  constructor(answerAfterMs: number) {
    this.#answerAfterMs = answerAfterMs;
  }

  do({ id, operation }: SideChatRequest, { nodeId, text = "" }: Pick<RemoteCommand, "nodeId" | "text">): SideChat {
    const fresh = { id, nodeId: nodeId ?? "", busy: false, error: null, messages: [] };
    // Only `open` can create a chat, and opening a known id keeps its messages. `send` and `close`
    // throw for an unknown id.
    const chat = this.#open.get(id) ?? (operation === "open" ? fresh : undefined);
    if (!chat) throw new Error("旁聊已关闭 / Side chat is closed");
    if (operation === "close") this.#open.delete(id);
    else this.#open.set(id, operation === "send" ? this.#send(chat, text) : chat);
    // After a close the map has no entry, so the last state is returned.
    return this.#open.get(id) ?? chat;
  }

  /** The answer comes later, so that it has to be asked for. */
  #send(chat: SideChat, text: string): SideChat {
    const messages = [...chat.messages, { role: "user", text }];
    const answer = `This side chat is emulated. You wrote: “${text}”`;
    setTimeout(() => {
      const answered = { ...chat, messages: [...messages, { role: "assistant", text: answer }] };
      // A chat closed during the delay must not be put back.
      if (this.#open.has(chat.id)) this.#open.set(chat.id, answered);
    }, this.#answerAfterMs).unref();
    return { ...chat, busy: true, messages: [...messages, { role: "assistant", text: "" }] };
  }
}
