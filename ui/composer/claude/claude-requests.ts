import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import type { ClaudeBrowseRequest } from "#engine/remote/commands/claude-commands.ts";
import type { RemoteCommandResult } from "#engine/remote/commands/command-result.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { createError } from "#engine/shared/failures.ts";
import { plainObjectFrom } from "#engine/shared/plain-data.ts";
import { pollRemoteCommand, type RequestOptions } from "#ui/agent/requests/poll-remote-command.ts";
import { appStore } from "#ui/store/app-store.ts";
import { isPlaceholder } from "#ui/store/sending/sent-card.ts";
import { type ReferenceCatalog, readClaudeReferences } from "../agent/references/reference-items.ts";
import { agentTargetStore } from "../agent/target/agent-target.ts";
import { selectedCard } from "../draft/canvas-facts.ts";
import { nextMessage } from "./claude-choices.ts";

/**
 * Asks the computer in use for what a panel of Claude Code shows of the selected card, or on an empty canvas of the
 * session with which that goes on. Whoever asks parses the answer.
 */
export const requestClaudeInformation = async (
  request: ClaudeBrowseRequest,
  signal?: AbortSignal,
): Promise<unknown> => {
  const state = appStore.getState();
  const card = selectedCard(state);
  if (state.nodes.size > 0 && !card) {
    throw new Error("请先选择一个 Claude Code 方框。 / Select a Claude Code card first.");
  }
  const { device, ...place } = placeInUse();
  if (!device?.snapshot.claudeCode?.inspection) {
    throw new Error("请更新执行电脑以支持信息窗口。 / Update the execution computer to support information panels.");
  }
  // Until the computer has made a card of the message, the one that it answers tells the same.
  const nodeId = (card && isPlaceholder(card) ? card.parentId : card?.id) ?? null;
  const subject = nodeId === null ? { sessionId: nextMessage().session?.id } : { nodeId };
  return await browse(device, { ...request, ...subject, ...place }, { ...informationLimits, signal });
};

const informationLimits = {
  texts: {
    timedOut: "读取超时，请刷新重试。 / Request timed out. Refresh to retry.",
    unlisted: "请求已失效 / Command is no longer available",
    failed: "无法读取 Claude Code 信息 / Could not read Claude Code information",
  },
  limitMs: 150_000,
};

/** Asks it for something that belongs to no conversation of this app, such as its own sessions. */
export const requestClaudeBrowse = async (request: ClaudeBrowseRequest, signal?: AbortSignal): Promise<unknown> => {
  const { device, ...place } = placeInUse();
  const readAnswer = ({ claudeBrowse }: RemoteCommandResult): unknown => {
    if (claudeBrowse) return claudeBrowse;
    throw createError(remoteFailures.noBrowserResult);
  };
  return await browse(withTools(device), { ...request, ...place }, { readAnswer, signal });
};

/** What a message can refer to, as the computer finds it that will read it. */
export const loadClaudeReferences = async (query: string, signal?: AbortSignal): Promise<ReferenceCatalog> => {
  const scope = agentTargetStore.getState().target?.scope;
  const place = {
    canvasId: scope?.existingSession ? openCanvasId() : undefined,
    directory: scope?.directory ?? undefined,
  };
  const answer = await browse(withTools(scope?.device), { kind: "mentions", query, ...place }, { signal });
  const catalog = readClaudeReferences(plainObjectFrom(answer)?.catalog);
  if (catalog) return catalog;
  throw new Error("执行电脑未返回资源列表。 / The computer did not return a resource list.");
};

const withTools = (device: RemoteDevice | null | undefined): RemoteDevice => {
  if (device?.snapshot.claudeCode?.tools) return device;
  throw new Error("请更新执行电脑的 App / Update the computer app");
};

const placeInUse = () => {
  const { target } = agentTargetStore.getState();
  return {
    device: target?.device,
    canvasId: target?.newSession === false ? openCanvasId() : undefined,
    directory: target?.directory,
  };
};

const openCanvasId = (): string | undefined => appStore.getState().currentCanvasId ?? undefined;

const browse = (
  device: RemoteDevice,
  claudeBrowse: ClaudeBrowseRequest,
  options: Partial<RequestOptions<unknown>>,
): Promise<unknown> => {
  const canvasId = openCanvasId();
  return pollRemoteCommand(
    device,
    { action: "browse", engine: "claude-code", claudeBrowse, ...(canvasId !== undefined && { canvasId }) },
    { readAnswer: (result) => result.claudeBrowse ?? undefined, ...options },
  );
};
