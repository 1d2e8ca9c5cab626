import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import { pickText } from "#engine/language/language-store.ts";

/** What a mode lets go along with a message. */
export interface AttachmentRules {
  /** An agent's computer reads files of any type, a model only images and PDFs. */
  readonly forAgent: boolean;
  /** Which of the offered files may join those that wait already, and why the others may not. */
  readonly filter: (waiting: readonly Sized[], offered: readonly PendingAttachment[]) => Filtered<PendingAttachment>;
  /** Why nothing can be made of pasted images now; without it they are taken. */
  readonly pasteRefusal?: string | undefined;
}

export interface Filtered<Item> {
  readonly accepted: readonly Item[];
  readonly refusals: readonly string[];
}

export type Sized = Pick<PendingAttachment, "size">;

export const maxFiles = 10;

/** Takes the files in their order while they fit beside those that wait already. A small one may follow a refused one. */
export const filterByLimits = <Item extends Sized>(
  waiting: readonly Sized[],
  offered: readonly Item[],
  maxTotalMebibytes: number,
): Filtered<Item> => {
  const accepted: Item[] = [];
  const refusals = new Set<string>();
  for (const file of offered) {
    const taken = [...waiting, ...accepted];
    if (taken.length >= maxFiles) {
      refusals.add(pickText(`待发送附件最多 ${maxFiles} 个`, `You can attach up to ${maxFiles} files`));
    } else if (!fitsBeside(taken, file, maxTotalMebibytes)) {
      refusals.add(
        pickText(
          `待发送附件合计不能超过 ${maxTotalMebibytes}MB`,
          `Attachments cannot exceed ${maxTotalMebibytes} MB in total`,
        ),
      );
    } else {
      accepted.push(file);
    }
  }
  return { accepted, refusals: [...refusals] };
};

export const mebibyte = 1_048_576;

export const fitsBeside = (taken: readonly Sized[], file: Sized, maxTotalMebibytes: number): boolean =>
  taken.reduce((total, { size }) => total + size, file.size) <= maxTotalMebibytes * mebibyte;
