import type { Language } from "#engine/shared/language-choice.ts";

/** Failures of the sync are kept in Chinese. This gives them in the reader's language; unknown texts stay. */
export const translateSyncMessage = (text: string, language: Language): string => {
  if (language !== "en") return text.replaceAll(unknownError.chinese, "未知同步错误");
  const known = fixedTexts.reduce((result, [chinese, english]) => result.replaceAll(chinese, english), text);
  return translateWholeText(translateFailedStep(known));
};

const unknownError = { chinese: "未知同步错误 / Unknown sync error", english: "Unknown sync error" };

const fixedTexts: readonly (readonly [chinese: string, english: string])[] = [
  [unknownError.chinese, unknownError.english],
  ["无法读取本机 API Key 安全存储", "Unable to read local API key secure storage"],
  ["无法写入本机 API Key 安全存储", "Unable to write local API key secure storage"],
  ["无法清理本机 API Key 安全存储", "Unable to remove local API key secure storage"],
  ["无法枚举本机 API Key 安全存储", "Unable to list local API key secure storage"],
  ["远端节点的父子关系存在循环", "Remote nodes contain a parent-child cycle"],
  [
    "本机有 API Key 暂时无法从安全存储读取，其他记录已继续同步",
    "Some local API keys cannot currently be read from secure storage. Other records have continued syncing.",
  ],
];

const verbs: Readonly<Record<string, string>> = {
  推送: "push",
  拉取: "pull",
  读取: "read",
  清理: "clean up",
  云端删除: "delete remote",
  下载: "download",
  检查: "check",
};

const objects: ReadonlyMap<string, string> = new Map([
  ["墓碑", "deletion records"],
  ["删除记录", "deletion records"],
  ["过期墓碑", "expired deletion records"],
  ["过期删除记录", "expired deletion records"],
  ["变化的 nodes", "changed nodes"],
  ["云端附件", "cloud attachments"],
  ["附件", "attachment"],
]);

/** "Verb object 失败（detail）：" at the start. The detail may be a file name with brackets of its own. */
const failedStep = new RegExp(
  `^(${Object.keys(verbs).join("|")})\\s*(.+?)\\s*失败(?:（(.+?)）(?=[:：\\s]|$))?[:：]?\\s*`,
);

const translateFailedStep = (text: string): string =>
  text.replace(failedStep, (_match, verb: string, object: string, detail?: string) => {
    const subject = objects.get(object) ?? object;
    return `Failed to ${verbs[verb]} ${subject}${detail ? ` (${detail})` : ""}: `;
  });

const translateWholeText = (text: string): string =>
  text
    .replace(
      /^附件“(.+)”的本地文件缺失或损坏，节点尚未同步$/,
      "The local file for attachment “$1” is missing or damaged. The node has not synced yet.",
    )
    .replace(/^云端附件“(.+)”内容校验失败$/, "Content verification failed for cloud attachment “$1”.")
    .replace(
      /^有 (\d+) 个远端节点暂缺父节点或画布,将在下次同步重试$/,
      "$1 remote node(s) are missing a parent or canvas. Sync will retry next time.",
    );
