import { pageStorage } from "#engine/shared/page-storage.ts";

const sharedLastCanvasKey = "mossferry.lastCanvasId";

/** A window that was opened for one account remembers for itself, beginning with what the first window knew. */
const lastCanvasKey = (): string => {
  const account = new URLSearchParams(globalThis.location?.search).get("account");
  return account ? `${sharedLastCanvasKey}.${account}` : sharedLastCanvasKey;
};

export const readLastCanvas = (): string | null =>
  pageStorage.getItem(lastCanvasKey()) ?? pageStorage.getItem(sharedLastCanvasKey);

export const writeLastCanvas = (canvasId: string): void => pageStorage.setItem(lastCanvasKey(), canvasId);

export const forgetLastCanvas = (): void => pageStorage.removeItem(lastCanvasKey());

const openDetailKey = (canvasId: string): string => `mossferry.openDetail.${canvasId}`;

/** The card last selected on the canvas: the empty text when that was none, null when nothing is remembered. */
export const readOpenDetail = (canvasId: string): string | null => pageStorage.getItem(openDetailKey(canvasId));

export const writeOpenDetail = (canvasId: string | null, nodeId: string | null): void => {
  if (canvasId) pageStorage.setItem(openDetailKey(canvasId), nodeId ?? "");
};

const waitingCardKey = (canvasId: string): string => `mossferry.waitingCard.${canvasId}`;

/** The card last selected on the canvas, if nothing followed it then. */
export const readWaitingCard = (canvasId: string): string | null => pageStorage.getItem(waitingCardKey(canvasId));

export const writeWaitingCard = (canvasId: string, nodeId: string | null): void =>
  nodeId === null
    ? pageStorage.removeItem(waitingCardKey(canvasId))
    : pageStorage.setItem(waitingCardKey(canvasId), nodeId);
