import { useLanguage } from "#engine/language/use-language.ts";
import type { PendingInput } from "#engine/remote/devices/device-records.ts";
import { pendingAttachmentsFor } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { isSelectedStopping, isSelectedStreaming, selectedCard } from "../../draft/canvas-facts.ts";
import { hasContent } from "../../draft/composer-mode.ts";
import { useDraftStore } from "../../draft/draft-store.ts";
import { useDraft } from "../../draft/drafts.ts";
import type { SendButtonAction } from "../../parts/send-button.tsx";
import { LiveInputButtons } from "../live-input-buttons.tsx";
import { useAgentTarget } from "../target/agent-target.ts";
import { isLiveInputAllowed, type LiveInputEngine, mustWait, sendLiveInput } from "./live-input.ts";
import { useLiveInputStore } from "./live-input-store.ts";

/** While a turn runs that can be spoken to, the two ways to do so. */
export const LiveInputControls = ({ engine }: { readonly engine: LiveInputEngine }) => {
  const { isAllowed, isBlocked } = useLiveInput(engine);
  if (!isAllowed) return null;
  return (
    <LiveInputButtons
      steerDisabled={isBlocked("steer")}
      queueDisabled={isBlocked("queue")}
      onSend={(mode) => void sendLiveInput(engine, mode)}
    />
  );
};

/** While a turn runs, the send button stops it only as long as nothing is written. Otherwise that waits for its end. */
export const useQueueAction = (engine: LiveInputEngine): SendButtonAction | undefined => {
  const { t } = useLanguage();
  const { hasText, isAllowed, isBlocked } = useLiveInput(engine);
  const isStopping = useAppStore(isSelectedStopping);
  const canSpeak = useAppStore(
    (state) => isSelectedStreaming(state) && state.settings?.agentLiveInputEnabled !== false,
  );
  const isAsked = useAgentTarget(({ target }) => target?.state === null && target.error === null);
  const isOnItsWay = useAppStore((state) => selectedCard(state)?.delivery?.state === "sending");
  // Whoever writes when the view goes on to the next turn must not find that a press now stops it.
  const isUnheard = !isAllowed && (isOnItsWay || !isAsked);
  if (!canSpeak || isStopping || !hasText || (engine.stopsUnheard && isUnheard)) return undefined;
  return {
    label: t("排队下一轮", "Queue next turn"),
    disabled: !isAllowed || isBlocked("queue"),
    act: () => sendLiveInput(engine, "queue"),
  };
};

const useLiveInput = (engine: LiveInputEngine) => {
  const target = useAgentTarget((state) => state.target);
  const isAllowed = useAppStore((state) => isLiveInputAllowed(state, target));
  const isStopping = useAppStore(isSelectedStopping);
  const nodeId = useAppStore((state) => state.selectedNodeId);
  const attachments = useAppStore((state) => pendingAttachmentsFor(state));
  const hasText = useDraft((text) => hasContent({ text, attachments }));
  const isPreparing = useDraftStore(({ preparing }) => preparing > 0);
  const onTheirWay = useLiveInputStore((state) => state.onTheirWay);
  return {
    isAllowed,
    hasText,
    isBlocked: (mode: PendingInput["mode"]): boolean =>
      isStopping || isPreparing || !hasText || mustWait(engine, nodeId, mode, { onTheirWay }),
  };
};
