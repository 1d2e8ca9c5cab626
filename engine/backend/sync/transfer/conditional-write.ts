import type { BackendResult, Row } from "../../http/backend-client.ts";
import { isRowList } from "../backend-answers.ts";

/** How one row reaches a table that other devices write, too. */
export interface ConditionalWrite {
  /** Changes the row where its condition holds, and asks for it back. */
  update(): Promise<BackendResult<readonly Row[]>>;
  insert(): Promise<BackendResult<unknown>>;
  /** Never changes a row that is there. */
  readonly insertOnly?: boolean;
  failure(answer: BackendResult<unknown>): Error;
}

/** True when the table now holds the row; false when it keeps the one it has. */
export const writeRow = async (write: ConditionalWrite): Promise<boolean> => {
  if (await updateRow(write)) return true;
  const answer = await write.insert();
  // Nothing less: to the client, an empty "not found" looks like a success without content.
  if (answer.status === 201) return true;
  if (answer.error?.code !== duplicateKey) throw write.failure(answer);
  // There is a later row, or another device has just added one.
  return updateRow(write);
};

const duplicateKey = "23505";

const updateRow = async ({ update, insertOnly, failure }: ConditionalWrite): Promise<boolean> => {
  if (insertOnly) return false;
  const answer = await update();
  if (!isRowList(answer.data)) throw failure(answer);
  return answer.data.length > 0;
};
