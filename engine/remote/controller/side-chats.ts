import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { AccountChangedError } from "#engine/shared/errors.ts";
import { createError } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import type { RemoteCommandResult, SideChat } from "../commands/command-result.ts";
import type { SideChatOperation } from "../commands/envelope.ts";
import { accountChanged } from "../relay/relay-errors.ts";
import type { ControllerState } from "./controller-state.ts";
import { command } from "./delivery/card-command.ts";
import type { SideChatSession } from "./side-chat-session.ts";

const mostOpen = 32;

/** Opens a conversation about the card. One whose opening nobody saw confirmed is opened again as the same. */
export const sideChatOpen = async (state: ControllerState, nodeId: string): Promise<SideChat> => {
  const { sideChats } = state;
  const owner = await state.user.require();
  for (const session of sideChats.values()) if (session.owner !== owner) sideChats.delete(session.id);
  const unopened = [...sideChats.values()].find((session) => !session.isOpened && session.nodeId === nodeId);
  if (!unopened && sideChats.size >= mostOpen) throw createError(remoteFailures.tooManySideChats);
  const session = unopened ?? { id: newId(), owner, nodeId, isOpened: false, holders: 0, home: null };
  sideChats.set(session.id, session);
  session.holders += 1;
  try {
    const sideChat = await ask(state, session, "open");
    session.isOpened = true;
    return sideChat;
  } catch (error) {
    session.holders -= 1;
    // Refused, it takes up no place. Otherwise the computer may have opened it.
    if (!session.isOpened && session.holders === 0 && !state.pending.hasSideChat(session.id))
      sideChats.delete(session.id);
    throw error;
  }
};

export const sideChatGet = async (state: ControllerState, sideChatId: string): Promise<SideChat> =>
  ask(state, await sideChatSession(state, sideChatId), "get");

export const sideChatSend = async (
  state: ControllerState,
  sideChatId: string,
  text: string,
  messageId?: string,
): Promise<SideChat> => ask(state, await sideChatSession(state, sideChatId), "send", { text, messageId });

/** Ends with the last who has it open. It is closed here, whether or not the computer hears of it. */
export const sideChatClose = async (state: ControllerState, sideChatId: string): Promise<void> => {
  const session = await sideChatSession(state, sideChatId);
  session.holders -= 1;
  if (session.holders > 0) return;
  try {
    await tell(state, session, "close");
  } finally {
    state.sideChats.delete(sideChatId);
    state.pending.dropSideChat(sideChatId);
  }
};

const sideChatSession = async (state: ControllerState, sideChatId: string): Promise<SideChatSession> => {
  const session = state.sideChats.get(sideChatId);
  if (!session) throw new Error("旁聊已关闭 / Side chat is closed");
  if ((await state.user.id()) === session.owner) return session;
  state.sideChats.delete(sideChatId);
  throw new AccountChangedError(accountChanged);
};

interface SideChatMessage {
  readonly text: string;
  readonly messageId: string | undefined;
}

const ask = async (
  state: ControllerState,
  session: SideChatSession,
  operation: SideChatOperation,
  said?: SideChatMessage,
): Promise<SideChat> => {
  const { sideChat } = await tell(state, session, operation, said);
  if (sideChat?.id !== session.id || sideChat.nodeId !== session.nodeId) {
    throw createError(remoteFailures.noSideChat);
  }
  return sideChat;
};

const tell = async (
  state: ControllerState,
  session: SideChatSession,
  operation: SideChatOperation,
  { text, messageId }: Partial<SideChatMessage> = {},
): Promise<RemoteCommandResult> => {
  const { id, owner, nodeId } = session;
  const fields = { text, sideChat: { id, operation } };
  return (await command(state, { owner, nodeId, action: "side-chat", fields, messageId, sideChat: session })).result;
};
