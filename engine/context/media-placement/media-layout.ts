import type { ResponseMediaItem } from "#engine/store/records/response-media.ts";
import {
  firstProseBlock,
  isCode,
  isHeadingLine,
  isProse,
  type MarkdownBlock,
  normalizeMatchText,
  splitMarkdownBlocks,
} from "./markdown-blocks.ts";

/** The model marks the place in the line after its paragraph. */
const markTolerance = 8;

/**
 * Where in an answer its pictures stand, as a character offset: behind the paragraph that speaks of what they show, as far
 * as that and the model's own mark agree.
 */
export const responseMediaOffset = (
  text: string,
  { placementAnchor, placementOffset }: Pick<ResponseMediaItem, "placementAnchor" | "placementOffset">,
): number => {
  const blocks = splitMarkdownBlocks(text);
  const marked = placementOffset === undefined ? undefined : Math.min(placementOffset, text.length);
  const block = findAnchorBlock(blocks, placementAnchor);
  if (!block) return marked ?? firstProseBlock(blocks)?.end ?? text.length;
  const agrees = marked !== undefined && marked > block.start && marked <= block.end + markTolerance;
  return agrees ? marked : block.end;
};

/** The block that has most of the anchor's words. A heading stands for the first paragraph under it. */
const findAnchorBlock = (blocks: readonly MarkdownBlock[], anchor: string | undefined): MarkdownBlock | undefined => {
  const phrase = anchor === undefined ? "" : normalizeAnchorText(anchor);
  const tokens = anchorTokens(phrase);
  let best: MarkdownBlock | undefined;
  let bestScore = 0;
  for (const block of phrase ? blocks : []) {
    const score = isCode(block.content) ? 0 : scoreText(normalizeMatchText(block.content), phrase, tokens);
    if (score <= bestScore) continue;
    best = block;
    bestScore = score;
  }
  return best && isHeadingLine(best.content) ? blockUnder(best, blocks) : best;
};

const scoreText = (text: string, phrase: string, tokens: readonly string[]): number =>
  tokens
    .filter((token) => text.includes(token))
    .reduce(
      (score, token) => score + (token.length >= 4 ? 4 : 1),
      phrase.length >= 3 && text.includes(phrase) ? 100 : 0,
    );

const blockUnder = (heading: MarkdownBlock, blocks: readonly MarkdownBlock[]): MarkdownBlock => {
  const below = blocks.slice(blocks.indexOf(heading) + 1);
  const nextHeading = below.findIndex(({ content }) => isHeadingLine(content));
  const section = nextHeading < 0 ? below : below.slice(0, nextHeading);
  return section.find(({ content }) => isProse(content)) ?? below[0] ?? heading;
};

const normalizeAnchorText = (anchor: string): string => normalizeMatchText(anchor).replace(leadingRequest, "").trim();

/** "请用一张图解释…", "explain …": what is asked for, before what it is about. */
const leadingRequest =
  /^(?:(?:请你|请|帮我|能否|可以|能不能)\s*)?(?:(?:使用|用|加入|加|配|放|展示|显示|找|搜索)?(?:一张|张|一些)?(?:真实)?(?:图片|图像|照片|动图|gif|配图|图)?[来去]?\s*)?(?:解释|说明|介绍|讲解|展示|分析|(?:show|explain|illustrate)\b)\s*/;

/** Words without their plural, and all pairs of Han characters, since nothing tells where a Chinese word ends. */
const anchorTokens = (phrase: string): readonly string[] => {
  const words = (phrase.match(/[a-z\d]+/g) ?? []).map((word) => (word.length > 3 ? word.replace(/s$/, "") : word));
  const han = (phrase.match(/\p{Script=Han}{2,}/gu) ?? []).flatMap((run) => [
    ...(run.length <= 6 ? [run] : []),
    ...Array.from({ length: run.length - 1 }, (_, index) => run.slice(index, index + 2)),
  ]);
  return [...new Set([...words.filter((word) => word.length > 1 && !anchorStopWords.has(word)), ...han])];
};

const anchorStopWords: ReadonlySet<string> = new Set(
  "a an and diagram explain for image in of picture please show the to use using with".split(" "),
);
