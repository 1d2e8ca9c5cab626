import type { RemoteDevice } from "../devices/device-records.ts";

/** A conversation with the agent about one card, as the phone knows it. What was said is on the computer. */
export interface SideChatSession {
  readonly id: string;
  /** The user who opened it. */
  readonly owner: string;
  readonly nodeId: string;
  /** The computer has confirmed it. */
  isOpened: boolean;
  /** How many have opened it and not closed it: who comes back to a card at once may join an opening that is under way. */
  holders: number;
  /** The run of a computer's app that was last asked about it. */
  home: { readonly deviceId: string; readonly epoch: string } | null;
}

/** An open side chat is on one computer, until the app there restarts. One that never opened is on none. */
export const requireHome = (session: SideChatSession, { id: deviceId, epoch }: RemoteDevice): void => {
  const { home, isOpened } = session;
  if (isOpened && home && (home.deviceId !== deviceId || home.epoch !== epoch)) {
    throw new Error("执行电脑已重启或变更，请重新打开旁聊 / Computer restarted or changed; reopen side chat");
  }
  session.home = { deviceId, epoch };
};
