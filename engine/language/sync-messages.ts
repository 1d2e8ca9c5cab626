import { secureStorageFailures } from "#engine/shared/errors.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { createFailureTranslator } from "./failures/failure-translator.ts";
import { syncFailures } from "./failures/sync-failures.ts";

/** Failures of the sync are kept in Chinese. This gives them in the reader's language; unknown texts stay. */
export const translateSyncMessage = (text: string, language: Language): string => {
  if (language !== "en") return text.replaceAll(unknownSyncError, "未知同步错误");
  const known = translateFailures(text.replaceAll(unknownSyncError, "Unknown sync error"), language);
  return translateFailedStep(known);
};

const translateFailures = createFailureTranslator([secureStorageFailures, syncFailures]);

export const unknownSyncError = "未知同步错误 / Unknown sync error";

const verbs = {
  推送: "push",
  拉取: "pull",
  读取: "read",
  清理: "clean up",
  云端删除: "delete remote",
  下载: "download",
  检查: "check",
  恢复: "restore",
} as const;

const objects: ReadonlyMap<string, string> = new Map([
  ["墓碑", "deletion records"],
  ["删除记录", "deletion records"],
  ["过期墓碑", "expired deletion records"],
  ["过期删除记录", "expired deletion records"],
  ["变化的 nodes", "changed nodes"],
  ["云端附件", "cloud attachments"],
  ["附件", "attachment"],
]);

export type SyncVerb = keyof typeof verbs;

/** Says that a step of the sync failed, in the words that `translateSyncMessage` knows. The detail is a file's name. */
export const failedSyncStep = (verb: SyncVerb, object: string, detail?: string): string => {
  const before = /^[ -~]/.test(object) ? " " : "";
  const after = /[ -~]$/.test(object) ? " " : "";
  return `${verb}${before}${object}${after}失败${detail === undefined ? "" : `（${detail}）`}`;
};

/** "Verb object 失败（detail）：" at the start. The detail may be a file name with brackets of its own. */
const failedStep = new RegExp(
  `^(${Object.keys(verbs).join("|")})\\s*(.+?)\\s*失败(?:（(.+?)）(?=[:：\\s]|$))?[:：]?\\s*`,
);

const translateFailedStep = (text: string): string =>
  text.replace(failedStep, (_match, verb: SyncVerb, object: string, detail?: string) => {
    const subject = objects.get(object) ?? object;
    return `Failed to ${verbs[verb]} ${subject}${detail ? ` (${detail})` : ""}: `;
  });
