import { maxAttachments } from "#engine/context/attachments/attachment-limits.ts";
import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import { pickText } from "#engine/language/language-store.ts";
import { mebibyte } from "#engine/shared/bytes.ts";

/** What a mode lets go along with a message. */
export interface AttachmentRules {
  /** An agent's computer reads files of any type, a model only images and PDFs. */
  readonly forAgent: boolean;
  /** Which of the offered files may join those that wait already, and why the others may not. */
  readonly filter: (waiting: readonly Sized[], offered: readonly PendingAttachment[]) => Filtered<PendingAttachment>;
  /** Asks for an arXiv paper in words of the mode's own. Null when none is wanted. */
  readonly askForPaper?: (() => Promise<string | null>) | undefined;
  /** Why nothing can be made of pasted images now; without it they are taken. */
  readonly pasteRefusal?: string | undefined;
}

export interface Filtered<Item> {
  readonly accepted: readonly Item[];
  readonly refusals: readonly string[];
}

export type Sized = Pick<PendingAttachment, "size">;

/** Takes the files in their order while they fit beside those that wait already. A small one may follow a refused one. */
export const filterByLimits = <Item extends Sized>(
  waiting: readonly Sized[],
  offered: readonly Item[],
  maxTotalBytes: number,
): Filtered<Item> => {
  const accepted: Item[] = [];
  const refusals = new Set<string>();
  for (const file of offered) {
    const taken = [...waiting, ...accepted];
    if (taken.length >= maxAttachments) {
      refusals.add(pickText(`待发送附件最多 ${maxAttachments} 个`, `You can attach up to ${maxAttachments} files`));
    } else if (!fitsBeside(taken, file, maxTotalBytes)) {
      refusals.add(
        pickText(
          `待发送附件合计不能超过 ${maxTotalBytes / mebibyte}MB`,
          `Attachments cannot exceed ${maxTotalBytes / mebibyte} MB in total`,
        ),
      );
    } else {
      accepted.push(file);
    }
  }
  return { accepted, refusals: [...refusals] };
};

export const fitsBeside = (taken: readonly Sized[], file: Sized, maxTotalBytes: number): boolean =>
  taken.reduce((total, { size }) => total + size, file.size) <= maxTotalBytes;
