import { clipUnits } from "#engine/shared/clip-text.ts";
import { plainObjectFrom } from "#engine/shared/plain-data.ts";
import { briefAnswerTokens } from "../client/model-turn.ts";
import type { ChatServices } from "./chat-services.ts";
import type { FinalAnswer } from "./run-turn.ts";
import type { SentMessage } from "./running-turn.ts";

/** Names a canvas after its first turn, if nobody has named it. Without a usable title it keeps the one it has. */
export const autoNameCanvas = async (
  { card, replaceableTitle }: SentMessage,
  { text, provider }: Pick<FinalAnswer, "text" | "provider">,
  { repo, models, events }: Pick<ChatServices, "repo" | "models" | "events">,
  { signal, isStaged }: { readonly signal: AbortSignal; readonly isStaged: () => boolean },
): Promise<void> => {
  if (replaceableTitle === null) return;
  const prompt = canvasTitlePrompt({
    userMessage: card.userMessage,
    assistantMessage: text,
    attachmentNames: card.attachments.map(({ name }) => name),
  });
  const request = { provider, modelId: card.model, prompt, maxOutputTokens: briefAnswerTokens, abortSignal: signal };
  const title = parseCanvasTitle(await models.generatePromptText(request));
  if (title === null) return;
  const canvas = await repo.commitAutoCanvasName({
    canvasId: card.canvasId,
    expectedTitle: replaceableTitle,
    title,
    nodeId: card.id,
    stillValid: () => !isStaged(),
  });
  if (canvas) events.emit("canvasUpdated", canvas);
};

const canvasTitleMaxChars = 24;

export const canvasTitlePrompt = ({
  userMessage,
  assistantMessage,
  attachmentNames,
}: {
  readonly userMessage: string;
  readonly assistantMessage: string;
  readonly attachmentNames: readonly string[];
}): string =>
  [
    "你负责根据第一轮对话为对话画布生成标题。标题要简短、准确，在侧边栏里一眼就能认出来。",
    "要求:",
    "- 使用对话的主要语言。",
    "- 如果用户只发送了图片，请根据助手对图片的理解概括主题，绝不使用图片文件名。",
    "- 中文标题约 4 到 12 个汉字，其他语言约 3 到 8 个单词。",
    `- 硬性上限：标题最多 ${canvasTitleMaxChars} 个字符，空格、标点和数字都计算在内；此上限优先于上面的建议字数。`,
    "- 输出前检查长度；如果超出，请重新概括成更短的完整标题，不要截断词语，也不要使用省略号。",
    "- 只输出标题本身，不要引号、Markdown、句号、解释或 JSON。",
    `用户:${clipText(userMessage, 2_000) || "(仅附件)"}`,
    ...(attachmentNames.length > 0 ? [`附件:${clipUnits(attachmentNames.join("、"), 500)}`] : []),
    `助手:${clipText(assistantMessage, 3_000) || "(无文字回复)"}`,
  ].join("\n");

const clipText = (text: string, limit: number): string => {
  const trimmed = text.trim();
  return trimmed.length > limit ? `${clipUnits(trimmed, limit)}…` : trimmed;
};

/** The title in what a model made of the prompt, without the decoration that models add all the same. */
export const parseCanvasTitle = (answer: string): string | null => {
  const text = answer
    .trim()
    .replace(/^```(?:json|text|markdown)?\s*/i, "")
    .replace(/\s*```$/, "")
    .trim();
  const lines = (titleFromJson(text) ?? text).split("\n").map((line) => line.trim());
  const line = lines.find((candidate) => candidate && !candidate.startsWith("```")) ?? "";
  const plain = line
    .replace(/^#{1,6}\s*/, "")
    .replace(/^(?:[-*]|\d+[.)])\s+/, "")
    .replace(/^(?:画布标题|对话标题|标题|title)[:：]\s*/i, "")
    .replace(/\s+/g, " ")
    .trim();
  const title = withoutFullStop(withoutQuotes(withoutFullStop(plain)));
  return title && [...title].length <= canvasTitleMaxChars ? title : null;
};

const titleFromJson = (text: string): string | null => {
  const title = plainObjectFrom(text)?.title;
  return typeof title === "string" ? title : null;
};

const withoutFullStop = (text: string): string => text.replace(/[。.!！?？;；]+$/, "").trim();

const quotes = [
  ["**", "**"],
  ["__", "__"],
  ['"', '"'],
  ["'", "'"],
  ["“", "”"],
  ["‘", "’"],
  ["`", "`"],
] as const;

const withoutQuotes = (text: string): string => {
  for (const [open, close] of quotes) {
    const isQuoted = text.startsWith(open) && text.endsWith(close) && text.length >= open.length + close.length;
    if (isQuoted) return text.slice(open.length, -close.length).trim();
  }
  return text;
};
