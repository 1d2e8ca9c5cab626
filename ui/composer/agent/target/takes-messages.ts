import { appStore } from "#ui/store/app-store.ts";
import { isLiveInputBlocked } from "#ui/store/sending/send-message.ts";
import { selectedCard } from "../../draft/canvas-facts.ts";
import { agentTargetStore } from "./agent-target.ts";

/** Whether an agent could take a message from here now, whatever is in it. */
export const takesMessages = (): boolean => {
  const state = appStore.getState();
  const { target } = agentTargetStore.getState();
  const delivery = selectedCard(state)?.delivery;
  if (!target?.ready || (delivery && delivery.state !== "sent") || isLiveInputBlocked(state)) return false;
  return !target.newSession || target.directory.trim() !== "";
};
