import { AccountChangedError } from "#engine/shared/errors.ts";
import type { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import type { BackendClient } from "../http/backend-client.ts";

/** What the transfers of one sync work with. */
export interface SyncSession {
  readonly client: BackendClient;
  readonly repo: WorkspaceRepository;
  readonly userId: string;
  /** False once sync is paused or its workspace serves another account: then nothing more may be changed. */
  isCurrent(): Promise<boolean>;
}

/** Asked for after every wait, before anything is changed here or in the cloud. */
export const requireCurrent = async (session: Pick<SyncSession, "isCurrent">): Promise<void> => {
  if (!(await session.isCurrent())) throw new AccountChangedError();
};

/** The account that a workspace syncs for. */
export interface SyncAccount {
  userId(): Promise<string | null>;
  /** A client for that account; the factory is asked for a signal at each request. */
  createSyncClient(signal: () => AbortSignal): BackendClient;
}

/** What sync needs of the files attached to cards. */
export interface SyncedFiles {
  read(attachment: unknown): Promise<Uint8Array | null>;
  write(file: string, bytes: Uint8Array): Promise<void>;
  remove(attachments: readonly unknown[]): Promise<void>;
}

/** What sync needs of the code imported for canvases. */
export interface SyncedCodebases {
  /** Drops what belongs to a canvas that is gone. */
  detachCanvas(canvasId: string): Promise<void>;
}
