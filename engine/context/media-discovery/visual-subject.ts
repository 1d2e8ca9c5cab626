import { pictureWord, realQualifier } from "./media-intent-patterns.ts";
import { sanitizePlacementAnchor } from "./text/media-text.ts";

export interface SubjectSources {
  readonly userMessage: string;
  /** The turn above: what was asked there, and what was answered. */
  readonly parentUserMessage?: string | undefined;
  readonly parentContext?: string | undefined;
}

/**
 * What a picture for the answer would show, in the user's words. "Explain it" names nothing, and leads to the turn above; a
 * text that may not be passed on ends the search.
 */
export const deriveMediaSubject = (sources: SubjectSources): string | undefined => {
  for (const source of [sources.userMessage, sources.parentUserMessage, sources.parentContext]) {
    if (!source?.trim()) continue;
    const text = sanitizePlacementAnchor(source);
    const subject = text && extractVisualSubject(text);
    if (!text || subject) return subject;
  }
  return undefined;
};

/** "Jet engine" of "How does a jet engine work?", in a text of single blanks. */
const extractVisualSubject = (text: string): string | undefined => {
  let subject = text;
  const request = requests.find((form) => form.test(subject));
  if (request) subject = subject.replace(request, "");
  for (const wrapping of wrappings) subject = subject.replace(wrapping, "").trim();
  return /[\p{L}\p{N}]/u.test(subject) && !reference.test(subject) ? sanitizePlacementAnchor(subject) : undefined;
};

const pattern = (...parts: readonly string[]): RegExp => new RegExp(parts.join(" ?"), "i");

const politely = "^(?:请你|请|麻烦|可以|能不能|能否|能|帮我)?";
const forMe = "(?:给我)?";
const some = "(?:一下|下|一张|张|一个|个|一些)?";
const real = `(?:${realQualifier})?`;
const explain = "(?:解释|说明|展示|讲解)";
const inShort = "(?:一下|下)? ?";

const pleaseDo = "^(?:(?:can|could|would) you )?(?:please )?";
const englishPicture = "(?:image|picture|photo|gif|diagram|visual)s?\\b";
const somePicture = `(?:(?:an?|some) )?(?:(?:real|sourced) )?${englishPicture}`;

/** What may stand before the subject. Only the first form that fits is taken away. */
const requests: readonly RegExp[] = [
  pattern(
    politely,
    forMe,
    "[再也]?",
    "(?:使用|用|通过)",
    some,
    real,
    pictureWord,
    "[来去]?",
    `(?:${explain}|回答|帮助理解|理解)?`,
    inShort,
  ),
  pattern(
    politely,
    forMe,
    "(?:加入|加|配|插入|附上|附|提供|展示|显示|找|搜索)",
    some,
    real,
    pictureWord,
    "[来去]?",
    `${explain}?`,
    inShort,
  ),
  pattern("^(?:请你|请|麻烦|可以|帮我)?", "(?:解释|说明|介绍|讲解|展示|告诉我|说说|谈谈)", inShort),
  new RegExp(`${pleaseDo}(?:show|give) (?:me )?${somePicture}(?: of\\b)? ?`, "i"),
  new RegExp(
    `${pleaseDo}(?:use|include|add) ${somePicture}(?: (?:of|to)\\b)?(?: (?:explain|show|illustrate)\\b)? ?`,
    "i",
  ),
  new RegExp(`${pleaseDo}(?:explain|describe|illustrate|show|tell me about) `, "i"),
  /^(?:what (?:is|are|does|do)|how (?:does|do)) /i,
];

/** What may stand around it, taken away in this order. */
const wrappings: readonly RegExp[] = [
  /[。！？!?，,；;：:.…]+$/,
  /(?:是什么|是怎样的|长什么样|是?怎么工作的?|如何工作)$/,
  /\b(?:look like|works?)$/i,
  new RegExp(
    `(?:的 ?)?(?:真实图片|真实照片|带来源的?图片|示意图|解剖图|图片|图像|照片|动图|动画|\\bgif|配图|插图|图|\\b${englishPicture})$`,
    "i",
  ),
  /^(?:(?:the|an?|这个|那个) )/i,
  /(?:一下|下|吗|呢|吧|\bplease)$/i,
  /^[\s“”"'《》]+|[\s“”"'《》]+$/g,
];

/** Words that only point at something said before. */
const reference =
  /^(?:(?:这个|那个|这|那|它|其|上面|前面|刚才)的?(?:内容|主题|原理|过程|结构|机制|工作方式)?|内容|主题|原理|工作原理|工作方式|过程|结构|机制|(?:this|that|it|the above|above|previous)(?: ?(?:content|topic|principle|process|structure|mechanism|way it works))?|(?:working )?principle|process|structure|mechanism|how it works|one|(?:the )?topic)$/i;
