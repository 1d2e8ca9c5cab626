/*
 * Asks the target computer which resources a message can refer to, by polling a "browse" command,
 * and turns the answer into a catalog for the reference picker.
 */
import { pollRemoteCommand, usualTexts } from "#ui/agent/requests/poll-remote-command.ts";
import { appStore } from "#ui/store/app-store.ts";
import { type ReferenceCatalog, readCodexReferences } from "../agent/references/reference-items.ts";
import { agentTargetStore } from "../agent/target/agent-target.ts";

/** What a message to Codex can refer to, as its computer finds it. */
export const loadCodexReferences = async (query: string, signal?: AbortSignal): Promise<ReferenceCatalog> => {
  const scope = agentTargetStore.getState().target?.scope;
  const canvasId = appStore.getState().currentCanvasId;
  // A missing scope and a computer that does not report codexMentions end in the same error,
  // before any command is sent.
  if (!scope?.device.snapshot.codexMentions) {
    throw new Error("请更新执行电脑以使用远程引用。 / Update the computer app to use remote references.");
  }
  // The directory is sent only without an existing session, and canvasId only when a canvas is
  // open. Spreading false adds no key, so the command then lacks the field instead of carrying
  // null.
  const { device, directory, existingSession } = scope;
  return await pollRemoteCommand(
    device,
    {
      action: "browse",
      mentionQuery: { query, existingSession },
      ...(canvasId !== null && { canvasId }),
      ...(!existingSession && directory !== null && { directory }),
    },
    { readAnswer: ({ mentions }) => readCodexReferences(mentions), texts, signal },
  );
};

/**
 * The own "failed" text must follow the spread, or the usual one would overwrite it.
 */
const texts = {
  ...usualTexts,
  failed: "执行电脑未返回资源列表。 / The computer did not return a resource list.",
};
