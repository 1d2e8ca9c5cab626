import { readOneOf, readOr, readRecord, readText } from "#engine/shared/read-data.ts";
import { parseCommandResult, type RemoteCommandResult } from "../commands/command-result.ts";
import { type RemoteAction, remoteActions } from "../commands/envelope.ts";

/** A command as the relay keeps it, with what the computer made of it. */
export interface RemoteCommandRow {
  readonly id: string;
  readonly device_id: string;
  readonly user_id: string;
  readonly epoch: string;
  readonly canvas_id: string;
  /** The command itself, of which only the action is read again. */
  readonly payload: { readonly action: RemoteAction } | null;
  /** "queued", "running" or "succeeded"; in any other state it has failed, expired or been taken back. */
  readonly state: string;
  readonly created_at: string;
  readonly expires_at: string;
  /** Why it failed, as the computer says. */
  readonly error: string | null;
  readonly result: RemoteCommandResult;
}

/** What whoever waits for a command needs of it. */
export type CommandState = Pick<RemoteCommandRow, "id" | "state" | "error" | "result">;

/** The computer may still change it. */
export const isOpen = ({ state }: Pick<RemoteCommandRow, "state">): boolean =>
  state === "queued" || state === "running";

/** Its computer had begun with it and was restarted before it could say what came of it. */
export const wasInterrupted = ({ state, error }: Pick<RemoteCommandRow, "state" | "error">): boolean =>
  state === "expired" && error !== null;

/** Undefined for what is no row. One that was taken back before it arrived has an id and a state alone. */
export const parseCommandRow = (value: unknown): RemoteCommandRow | undefined => readRow(value);

const readRow = readRecord<RemoteCommandRow>(
  {
    id: readText,
    device_id: readOr(readText, ""),
    user_id: readOr(readText, ""),
    epoch: readOr(readText, ""),
    canvas_id: readOr(readText, ""),
    payload: readOr(readRecord<{ readonly action: RemoteAction }>({ action: readOneOf(remoteActions) }, {}), null),
    state: readText,
    created_at: readOr(readText, ""),
    expires_at: readOr(readText, ""),
    error: readOr(readText, null),
    result: parseCommandResult,
  },
  {},
);
