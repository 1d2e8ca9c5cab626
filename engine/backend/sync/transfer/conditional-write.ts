import type { BackendResult, Row } from "../../http/backend-client.ts";
import { isRowList } from "../backend-results.ts";

/** How one row reaches a table that other devices write, too. */
export interface ConditionalWrite {
  /** Changes the row where its condition holds, and asks for it back. */
  update(): Promise<BackendResult<readonly Row[]>>;
  insert(): Promise<BackendResult<unknown>>;
  /** Never changes a row that is there. */
  readonly insertOnly?: boolean;
  failure(response: BackendResult<unknown>): Error;
}

/** True when the table now holds the row; false when it keeps the one it has. */
export const writeRow = async (write: ConditionalWrite): Promise<boolean> => {
  if (await updateRow(write)) return true;
  const response = await write.insert();
  // Nothing less: to the client, an empty "not found" looks like a success without content.
  if (response.status === 201) return true;
  if (response.error?.code !== duplicateKey) throw write.failure(response);
  // There is a later row, or another device has just added one.
  return updateRow(write);
};

const duplicateKey = "23505";

const updateRow = async ({ update, insertOnly, failure }: ConditionalWrite): Promise<boolean> => {
  if (insertOnly) return false;
  const response = await update();
  if (!isRowList(response.data)) throw failure(response);
  return response.data.length > 0;
};
