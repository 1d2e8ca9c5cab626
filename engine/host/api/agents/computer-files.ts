/*
 * Fetches the files that agents' answers name, by way of the cloud: `agents.transferFile` has the
 * computer hand a file over, and the steps here sign an address for it, download it and remove the
 * copy. `generatedFile` gets these steps as callbacks and picks among them by the action asked
 * for. `readGeneratedImage` looks among uploaded images first and turns to the computer only then,
 * with simultaneous reads of one image sharing a transfer.
 */
import type { AttachmentBucket } from "#engine/backend/http/attachment-bucket.ts";
import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { decodeMarkdown, isLocalFilePath } from "#engine/remote/commands/local-paths.ts";
import { downloadFile } from "#engine/remote/files/file-download.ts";
import { openDownloadedFile, previewTransferredFile, saveTransferredFile } from "#engine/remote/files/file-saving.ts";
import { createGeneratedFileAccess } from "#engine/remote/files/generated-file.ts";
import { readRemoteImage } from "#engine/remote/files/remote-image.ts";
import { sha256Hex } from "#engine/shared/bytes.ts";
import { createError } from "#engine/shared/failures.ts";
import { isAgentProvider } from "#engine/shared/identifiers.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";

/**
 * Ten minutes. Each action signs an address of its own just before using it, so none is kept until
 * it runs out.
 */
const addressLifeSeconds = 600;

/** The files that agents' answers name. They lie on the card's computer, which hands them over through the cloud. */
export const createComputerFiles = ({
  agents,
  relay,
  platform,
  auth,
  repo,
}: Pick<WorkspaceServices, "agents" | "relay" | "platform" | "auth" | "repo">) => {
  /** A handed-over file lies under its account's id, and is cleared away even after another one has signed in. */
  const bucketOf = (key: string): AttachmentBucket => auth.clientOf(key.split("/", 1)[0] ?? "").attachments;

  // The key's first segment picks the account: "u1/transfers/a" is signed by the client of "u1".
  // When no address comes back, the caller sees `failure` and not the storage's own error.
  const signedUrl = async (key: string, failure = "Could not create download URL"): Promise<string> => {
    const { data } = await bucketOf(key).createSignedUrl(key, addressLifeSeconds);
    if (!data) throw new Error(failure);
    return data.signedUrl;
  };

  const remove = async (key: string): Promise<void> => {
    await bucketOf(key).remove([key]);
  };

  // Undefined when the card isn't found, which callers treat like false.
  const isAgentCard = async (nodeId: string): Promise<boolean | undefined> => {
    const card = await repo.getNode(nodeId);
    return card && isAgentProvider(card.providerId);
  };

  // Holds reads that are still running, not finished images.
  const images = new Map<string, Promise<string>>();
  const readImage = (owner: string, nodeId: string, path: string): Promise<string> => {
    // JSON keeps the three parts apart, whatever characters a path contains.
    const key = JSON.stringify([owner, nodeId, path]);
    const download = async (place: string): Promise<Uint8Array<ArrayBuffer>> => {
      const { data, error } = await bucketOf(place).download(place);
      if (!data) throw error ?? createError(remoteFailures.imageNotDownloaded);
      return new Uint8Array(await data.arrayBuffer());
    };
    // A second caller gets the promise already in the map, and setting it again below changes
    // nothing. The entry goes when the read settles, on failure too, so a later call starts
    // afresh.
    const reading =
      images.get(key) ??
      readRemoteImage(
        owner,
        () => auth.userId(),
        () => agents.transferFile(nodeId, path),
        download,
        {
          cacheKey: key,
          release: remove,
        },
      ).finally(() => images.delete(key));
    images.set(key, reading);
    return reading;
  };

  return {
    /** Tells where a file is, shows it, keeps it on this device, or reads a Markdown file. */
    generatedFile: createGeneratedFileAccess({
      owner: () => auth.userId(),
      isCodexNode: isAgentCard,
      transfer: (nodeId, path, onProgress) => agents.transferFile(nodeId, path, onProgress),
      save: async (file, onProgress) => {
        const url = await signedUrl(file.key, "无法获取下载地址 / Could not create download URL");
        return saveTransferredFile(platform, file, url, onProgress);
      },
      preview: async (file, onProgress) =>
        previewTransferredFile(platform, file, await signedUrl(file.key), onProgress),
      read: async (file, onProgress) => {
        const bytes = await downloadFile(platform, await signedUrl(file.key), file.size, onProgress);
        // Checked before decoding, so that bytes damaged on the way never show as text.
        if ((await sha256Hex(bytes)) !== file.sha256) throw createError(remoteFailures.fileChecksumDiffers);
        return decodeMarkdown(bytes);
      },
      open: (uri) => openDownloadedFile(platform, uri),
      remove,
    }),

    /** An address that holds the image; null where there can be none. */
    readGeneratedImage: async (nodeId: string, path: string): Promise<string | null> => {
      if (!isLocalFilePath(path) || !(await isAgentCard(nodeId))) return null;
      // A failed look-up counts as no upload, and the image is then asked of the computer.
      const ownUpload = await relay.readUploadedImage(path).catch(() => null);
      if (ownUpload) return ownUpload;
      const owner = await auth.userId();
      if (!owner) throw new Error("请先登录以查看远程图片 / Sign in to preview remote images");
      return readImage(owner, nodeId, path);
    },
  };
};
