import type { PendingInput } from "#engine/remote/devices/device-records.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { isSelectedStopping, isSelectedStreaming } from "../../draft/canvas-facts.ts";
import { composerQueueItems } from "../queue-items.ts";
import { QueueList } from "../queue-list.tsx";
import { useAgentTarget } from "../target/agent-target.ts";
import {
  appendQueuedInput,
  isListed,
  isLiveInputAllowed,
  type LiveInputEngine,
  removeQueuedInput,
} from "./live-input.ts";
import { useLiveInputStore } from "./live-input-store.ts";
import { isUnlisted } from "./lost-inputs.ts";

interface LiveInputQueueProps {
  readonly engine: LiveInputEngine;
  /** A few words on how far a message has come. */
  readonly describe: (item: PendingInput, place: QueuePlace) => string;
  /** Whether a message can join the turn as far as its text goes. */
  readonly canJoin?: (item: PendingInput) => boolean;
}

export interface QueuePlace {
  /** Its computer has not told of it yet. */
  readonly isOnItsWay: boolean;
  /** The turn for whose end it waits still runs. */
  readonly isStreaming: boolean;
}

/** What was said to the selected card's turn and has not run yet. */
export const LiveInputQueue = ({ engine, describe, canJoin = () => true }: LiveInputQueueProps) => {
  const nodeId = useAppStore((state) => state.selectedNodeId);
  const isStreaming = useAppStore(isSelectedStreaming);
  const isStopping = useAppStore(isSelectedStopping);
  const target = useAgentTarget((state) => state.target);
  const isAllowed = useAppStore((state) => isLiveInputAllowed(state, target));
  const key = useAppStore(currentDraftKey);
  const onTheirWay = useLiveInputStore((state) => state.onTheirWay);
  const queued = useLiveInputStore((state) => state.queued);
  const busy = useLiveInputStore((state) => state.busy);
  const removedIds = useLiveInputStore((state) => state.removedIds);
  if (nodeId === null || !target) return null;

  // They go along when the agent goes on, as what is being written does.
  const unlisted = [
    ...onTheirWay.filter((input) => !isListed(input, target.waiting, engine)),
    // Gone from here until the computer's next report, a message would seem lost.
    ...queued.flatMap((input) =>
      isUnlisted(input, target.waiting) ? { ...input, ...input.draft, text: input.text, mode: "queue" as const } : [],
    ),
  ].filter((input) => input.key === key);
  const items = composerQueueItems(
    target.waiting.filter(({ id }) => !removedIds.has(id)),
    unlisted.map(({ id, text, mode, attachments }) => ({
      id,
      text,
      mode,
      imageNames: attachments.map(({ name }) => name),
    })),
    engine,
  );
  const isKnown = ({ id }: PendingInput): boolean => target.waiting.some((other) => other.id === id);
  const hasKnownId = (item: PendingInput): boolean => !engine.computerGivesIds || isKnown(item);
  const canBeAppended = isAllowed && !isStopping && target.device?.snapshot.appendQueuedInput === true;
  return (
    <QueueList
      items={items}
      describe={(item) => describe(item, { isOnItsWay: !isKnown(item), isStreaming })}
      busy={busy}
      canAppend={(item) => canBeAppended && item.status === "queued" && hasKnownId(item) && canJoin(item)}
      canCancel={(item) => hasKnownId(item)}
      onAppend={(id) => void appendQueuedInput(engine, nodeId, id)}
      onCancel={(id) => void removeQueuedInput(engine, nodeId, id)}
    />
  );
};
