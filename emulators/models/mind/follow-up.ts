import type { Asked } from "./asked.ts";
import { readTranslation } from "./exact/phrases.ts";
import { keywords, type Language, sharedKeywords } from "./language.ts";
import { lengthOf, readShape, reshape } from "./length.ts";
import { beginningOf, findPage, isSmallTalk, isSubject, type Page, pageNamed, textFor } from "./library.ts";
import { inProgrammingLanguage, oneProgram } from "./programs.ts";
import { blocksOf, pointsOf } from "./reshape.ts";

/**
 * What a message makes of the answer above it: another length or form, another language, the next part, one of its
 * points. Null when it wants nothing of the kind.
 */
export const followUp = (asked: Asked): string | null => {
  const { text, language, earlier } = asked;
  const last = earlier.findLast(({ answer }) => !isSmallTalk(answer));
  if (!last || text.length > longestWish) return null;
  const page = pageAbove(asked);
  const translation = readTranslation(text);
  if (translation && !translation.phrase) return page && translated(page, translation.into, last.answer);
  if (translation || findPage(text, language)) return null;
  const shape = readShape(text);
  const isAboutForm = shape.form !== null || shape.size !== "usual" || shape.limit !== null;
  const otherWords = keywords(text).difference(formWords).size;
  if (isAboutForm && otherWords <= (shape.form ? 1 : 0)) {
    if (shape.size === "long") return fuller(asked, page, last.answer);
    const reshaped = reshape(last.answer, shape, language);
    return reshaped === last.answer ? reshape(reshaped, { ...shape, size: "one-sentence" }, language) : reshaped;
  }
  if (more.test(text.trim())) return goOn(asked, page);
  return (
    (page && inProgrammingLanguage(page.texts[0], text)) ??
    pointMeant(text, last.answer, language) ??
    (page && sectionMeant(text, page, last.answer)) ??
    (aboutAbove.test(text.trim()) ? noMore(asked) : null)
  );
};

/** The subject of the path above: what was told last, else what was asked for last. */
export const pageAbove = ({ earlier, language }: Asked): Page | null => {
  for (const { question, answer } of earlier.toReversed()) {
    const page = findPage(question, language);
    const next = page?.next ? pageNamed(page.next, language) : null;
    if (next && wasTold(next, answer)) return next;
    if (page && isSubject(page.name))
      return furthestTold(page, earlier.map((turn) => turn.answer).join("\n"), language);
  }
  return null;
};

/** "Go on" leads from page to page, so the subject may be several pages past the one that was asked for. */
const furthestTold = (page: Page, said: string, language: Language): Page => {
  const next = page.next ? pageNamed(page.next, language) : null;
  return next && wasTold(next, said) ? furthestTold(next, said, language) : page;
};

const wasTold = ({ texts: [text] }: Page, said: string): boolean => said.includes(beginningOf(text, 60));

const longestWish = 200;

const more =
  /^(?:please |ok |yes |and )*(?:continue|go on|carry on|keep going|more|tell me more|another(?: one)?|one more|next|what else|anything else)\b[^,;:]{0,20}$|^(?:请|再|那)*(?:继续|接着说|还有(?:吗|呢)?|再来一[个首篇次]|来一[个首篇]|换一[个首篇]|下一[个步]|然后呢|往下说)(?:吧|呢|说)?\W*$/i;

/** Messages that say nothing without the answer above them. */
const aboutAbove = new RegExp(
  [
    "^(?:and |but |so )?(?:why|why not|how so|how come|really|are you sure|for example|in \\S+|(?:give me |show me )?(?:an|some|more) examples?)(?: please)?\\W*$",
    "^(?:and |but |so )?(?:what about|how about|what if|with|without|make (?:it|that|this)|(?:can|could) you (?:make|change) (?:it|that|this))\\b.{0,60}$",
    "^(?:那|但是|可是)?(?:为什么|怎么会|真的吗|你确定吗|比如|例如|举(?:个|几个)例子?|有例子吗)\\W*$",
    "^那.{1,20}呢\\W*$|^(?:把它|让它|改得?|换成)",
  ].join("|"),
  "i",
);

/** Another text of the page, the rest of it, or the page that follows. */
const goOn = (asked: Asked, page: Page | null): string => {
  const { earlier, text, language } = asked;
  const said = earlier.map(({ answer }) => answer).join("\n");
  if (!page) return noMore(asked);
  if (page.texts.length > 1) return textFor(page, text, said) ?? noMore(asked);
  const rest = blocksOf(page.texts[0]).filter((block) => !said.includes(block));
  const next = page.next ? pageNamed(page.next, language) : null;
  if (lengthOf(rest.join(" ")) > shortestRest) return rest.join("\n\n");
  return next && !wasTold(next, said) ? next.texts[0] : noMore(asked);
};

const shortestRest = 30;

/** The whole page, when the last answer was only a part of it. */
const fuller = (asked: Asked, page: Page | null, answer: string): string => {
  const whole = page ? oneProgram(page.texts[0], asked.text) : "";
  return lengthOf(whole) > lengthOf(answer) + shortestRest ? whole : goOn(asked, page);
};

const noMore = ({ text, language, earlier }: Asked): string => {
  const page = pageNamed("general/end", language);
  return textFor(page, text, earlier.map(({ answer }) => answer).join("\n")) ?? page.texts[0];
};

/** Words that only say how an answer should look. */
const formWords = keywords(
  "shorter short shorten simpler simplify simple simply terms brief briefly concise condense longer long detail detailed " +
    "table tabulate list bullet bullets bulleted points point sentence sentences words word answer reply text version " +
    "make turn convert put write rewrite explain summarize format again instead too much bit little one into with use " +
    "only all keep five tl dr create draw say under most within in-depth i'm " +
    "短一点 短点 短些 缩短 精简 简短 简单 简单点 简洁 通俗 一点 一些 太长 太长了 详细 详细点 长一点 表格 做成 列成 改成 整理成 整理 写成 列表 清单 要点 " +
    "具体 展开 分点 一句话 一句 概括 总结 回答 说明 解释 用一句话 上面 内容 再说 重新 换成 以内 不超过 一遍 具体 成表 形式",
);

/** The page in the other language, as short as the answer was. */
const translated = (page: Page, into: string, answer: string): string | null => {
  const language = /chinese|mandarin|中|汉/i.test(into) ? "zh" : /english|英/i.test(into) ? "en" : null;
  if (!language) return null;
  const text = pageNamed(page.name, language).texts[0];
  const wasShort = blocksOf(answer).length < blocksOf(page.texts[0]).length / 2;
  return wasShort ? reshape(text, { size: "short", form: null, limit: null }, language) : text;
};

/** "The second point": more about it when the library has it, else at least its own words. */
const pointMeant = (text: string, answer: string, language: Language): string | null => {
  const ordinal = pointWish.exec(text)?.slice(1).find(Boolean)?.toLowerCase();
  const place = ordinals.findIndex((names) => ordinal && names.includes(ordinal));
  const point = place < 0 ? undefined : pointsOf(answer).at(place === ordinals.length - 1 ? -1 : place);
  if (!point) return null;
  const page = findPage(`${point.head} ${point.body}`, language);
  if (page && isSubject(page.name) && !wasTold(page, answer)) return page.texts[0];
  const words = [point.head && `**${point.head}**`, point.body].filter(Boolean).join(" ");
  return pageNamed("general/point", language).texts[0].replace("{point}", () => words);
};

const pointWish =
  /\b(first|second|third|fourth|fifth|last) (?:one|point|item|step|idea|option|row|part|question)\b|^(?:and |what about )?(?:the |number )?(first|second|third|fourth|fifth|last|[1-5])\W*$|第([一二三四五])[点条项步]|^第([一二三四五])个呢?\W*$|(最后一)[点条项步]/i;
const ordinals = [
  ["first", "1", "一"],
  ["second", "2", "二"],
  ["third", "3", "三"],
  ["fourth", "4", "四"],
  ["fifth", "5", "五"],
  ["last", "最后一"],
];

/** The section of the page that the question is about, unless it was the whole answer already. */
const sectionMeant = (text: string, page: Page, answer: string): string | null => {
  const wanted = keywords(text);
  const sections = page.texts[0].split(/\n\n(?=## )/).slice(1);
  const meant = sections.find((section) => {
    const [heading = ""] = section.split("\n", 1);
    return sharedKeywords(heading, text) > 0 && wanted.isSubsetOf(keywords(section));
  });
  return meant && meant.trim() !== answer.trim() ? meant : null;
};
