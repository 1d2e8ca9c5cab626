/*
 * Merges two sources into one answer about progress: a local state for the preparation, and the
 * record that the phone reports. install sets the local state and runs one installation at a time;
 * progress asks the phone only while the local state is null.
 */
import { messageOf } from "#engine/shared/errors.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import type { UpdateInstallResult } from "./install-update.ts";

export interface UpdateProgressState {
  readonly phase: string;
  readonly downloadedBytes?: number;
  readonly totalBytes?: number;
  readonly error?: string;
}

/** How far an installation is: first as the app knows it, then as the phone reports its download. */
export class UpdateProgress {
  readonly #readNative: () => Promise<unknown>;
  #local: UpdateProgressState | null = null;
  #running: Promise<UpdateInstallResult> | null = null;

  constructor(readNative: () => Promise<unknown>) {
    this.#readNative = readNative;
  }

  /** Joins the installation that is under way. */
  install(run: () => Promise<UpdateInstallResult>): Promise<UpdateInstallResult> {
    // The slot is emptied on success and failure alike, so a later press starts a new run.
    this.#running ??= this.#follow(run).finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  async progress(): Promise<UpdateProgressState | null> {
    return this.#local ?? parseProgress(await this.#readNative());
  }

  async #follow(run: () => Promise<UpdateInstallResult>): Promise<UpdateInstallResult> {
    this.#local = { phase: "checking" };
    try {
      const result = await run();
      // Null lets the phone's record show through once the work is handed over. "done" and "error"
      // stay until the next run.
      this.#local = result.action === "up-to-date" ? { phase: "done" } : null;
      return result;
    } catch (error) {
      this.#local = { phase: "error", error: messageOf(error) };
      throw error;
    }
  }
}

const parseProgress = (record: unknown): UpdateProgressState | null => {
  // Only phase is required; another field of the wrong type is merely left out.
  if (!isPlainObject(record) || typeof record.phase !== "string") return null;
  const { phase, downloadedBytes, totalBytes, error } = record;
  return {
    phase,
    ...(typeof downloadedBytes === "number" && { downloadedBytes }),
    ...(typeof totalBytes === "number" && { totalBytes }),
    ...(typeof error === "string" && { error }),
  };
};
