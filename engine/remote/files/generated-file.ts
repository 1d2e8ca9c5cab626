import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { AccountChangedError } from "#engine/shared/errors.ts";
import { createError } from "#engine/shared/failures.ts";
import type { TransferredFile } from "../commands/command-result.ts";
import { maxTransferBytes } from "../commands/envelope.ts";
import { isLocalFilePath, isMarkdownPath, lastSegment, maxMarkdownBytes } from "../commands/local-paths.ts";
import type { ReportProgress } from "./file-download.ts";
import type { SavedTransfer } from "./file-saving.ts";
import { isTransferKey, isTransferOf } from "./transferred-file.ts";

const actions = ["location", "open", "transfer", "read"] as const;
/** To tell where the file is, to show it, to keep it on this device, or to read a Markdown file. */
export type GeneratedFileAction = (typeof actions)[number];

export interface GeneratedFileResult {
  /** "local" when the phone has a copy that it can open. */
  readonly location: "local" | "remote";
  readonly saved?: boolean | undefined;
  readonly text?: string | undefined;
}

export type AccessGeneratedFile = (
  nodeId: string,
  path: string,
  action: GeneratedFileAction,
  onProgress?: ReportProgress,
) => Promise<GeneratedFileResult>;

export interface GeneratedFileServices {
  /** Who is signed in. */
  owner(): Promise<string | null>;
  /** Whether an agent wrote the card; undefined when it is not here. */
  isCodexNode(nodeId: string): Promise<boolean | undefined>;
  /** Has the computer hand over the file. */
  transfer(nodeId: string, path: string, onProgress: ReportProgress): Promise<TransferredFile>;
  save(file: TransferredFile, onProgress: ReportProgress): Promise<SavedTransfer>;
  readonly preview?: ((file: TransferredFile, onProgress: ReportProgress) => Promise<SavedTransfer>) | undefined;
  readonly read?: ((file: TransferredFile, onProgress: ReportProgress) => Promise<string>) | undefined;
  open(uri: string): Promise<void>;
  /** Removes what was handed over. */
  remove(key: string): Promise<void>;
}

/** Returns the function that gets at the files on a computer that an agent's answer names. */
export const createGeneratedFileAccess = (services: GeneratedFileServices): AccessGeneratedFile => {
  /** Where this device keeps what was saved in this run of the app. */
  const savedCopies = new Map<string, string>();
  const running = new Map<string, Promise<GeneratedFileResult>>();

  const requireOwner = async (owner: string): Promise<void> => {
    if ((await services.owner()) !== owner) throw new AccountChangedError();
  };

  const openCopy = async (fileKey: string, uri: string): Promise<void> => {
    try {
      await services.open(uri);
    } catch (error) {
      // Its user may have deleted it. The next try fetches the file anew.
      savedCopies.delete(fileKey);
      throw error;
    }
  };

  /** Has the computer hand over the file, and removes what it handed over once that is used or refused. */
  const fetchFile = async (
    owner: string,
    fileKey: string,
    [nodeId, path, action, onProgress = () => undefined]: Parameters<AccessGeneratedFile>,
  ): Promise<GeneratedFileResult> => {
    onProgress({ phase: "preparing", percent: 0 });
    const file = await services.transfer(nodeId, path, onProgress);
    onProgress({ phase: "preparing", percent: 100 });
    try {
      if (!isTransferOf(owner, file, maxTransferBytes)) throw createError(remoteFailures.fileInvalid);
      await requireOwner(owner);
      if (action === "read") {
        if (!services.read || file.size > maxMarkdownBytes) throw createError(remoteFailures.markdownTooLarge);
        const text = await services.read(file, onProgress);
        await requireOwner(owner);
        return { location: "remote", text };
      }
      onProgress({ phase: "downloading", percent: 0 });
      const keep = (action === "open" && services.preview) || services.save;
      const { saved, uri, openAfterSave } = await keep({ ...file, name: lastSegment(file.name) }, onProgress);
      if (!saved || !uri) return { location: "remote", saved };
      savedCopies.set(fileKey, uri);
      const isToOpen = action === "open" || openAfterSave;
      if (isToOpen && (await services.owner()) === owner) await openCopy(fileKey, uri);
      return { location: "local", saved };
    } finally {
      if (isTransferKey(owner, file.key)) services.remove(file.key).catch(() => undefined);
    }
  };

  return async (...request) => {
    const [nodeId, path, action] = request;
    if (!isLocalFilePath(path) || !actions.includes(action)) {
      throw new Error("无效的文件路径或操作 / Invalid file path or action");
    }
    if (action === "read" && !isMarkdownPath(path)) throw createError(remoteFailures.noMarkdown);
    const owner = await services.owner();
    if (!owner) throw new Error("请先登录以下载文件 / Sign in to download files");
    const fileKey = JSON.stringify([owner, nodeId, path]);
    if (action === "location") return { location: savedCopies.has(fileKey) ? "local" : "remote" };

    const isAgentCard = await services.isCodexNode(nodeId);
    if (isAgentCard === undefined) {
      throw new Error("会话正在同步，请稍后重试打开文件 / Conversation is syncing; retry opening the file shortly");
    }
    if (!isAgentCard) throw new Error("请选择 Agent 会话中的文件 / Select a file in an Agent conversation");
    const savedCopy = savedCopies.get(fileKey);
    if (action === "open" && savedCopy !== undefined) {
      await requireOwner(owner);
      await openCopy(fileKey, savedCopy);
      return { location: "local" };
    }
    const requestKey = JSON.stringify([fileKey, action]);
    const shared =
      running.get(requestKey) ?? fetchFile(owner, fileKey, request).finally(() => running.delete(requestKey));
    running.set(requestKey, shared);
    return shared;
  };
};
