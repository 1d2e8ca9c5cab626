/*
 * Turns a question into a wish and the thing it is about, by regular expressions alone. The first
 * clause is tried for two sides to compare; if that yields none, the first entry of the wish table
 * that fits the whole text decides, and "know" is the fallback. The same stripping of asking words
 * serves the whole question and each side of a comparison. All tables are keyed by language and
 * read from the top, so the order of their entries is part of the logic.
 */
import type { Language } from "./language.ts";

/** What someone wants to have done with a subject. Each has a general page in the library; "know" needs facts. */
export type Wish = "compare" | "fix" | "decide" | "plan" | "ideas" | "write" | "code" | "know";

/**
 * With the wish "compare" neither side is empty. Blank text still gives a result, with an empty
 * subject.
 */
export interface Subject {
  readonly wish: Wish;
  /** What the question is about, without the words of asking. */
  readonly subject: string;
  /** The two sides of a comparison; else both are the subject. */
  readonly first: string;
  readonly second: string;
}

export const readSubject = (text: string, language: Language): Subject => {
  const question = firstClause(text);
  // Patterns that don't match give undefined, so find returns the groups of the earliest pattern
  // that does.
  const sides = comparisons[language].map((pattern) => pattern.exec(question)?.groups).find((groups) => groups);
  const subject = subjectOf(text, language);
  if (sides) {
    // "Should we take the train or the bus for a day trip?" captures "the train" and "the bus for
    // a day trip", which become "train" and "bus". The g flag matters, as one side can lose both
    // its opening words and its trailing condition.
    const [first = "", second = ""] = [sides.first, sides.second].map((side = "") =>
      subjectOf(side, language).replace(
        /^(?:(?:buy|take|use|learn|choose|get|a|an|the) )+|\s+(?:for|when|if|in terms of)\s.*$/gi,
        "",
      ),
    );
    if (first && second) return { wish: "compare", subject, first, second };
  }
  // Tests the whole text, not just the first clause, so an error message pasted further down still
  // counts.
  const wish = wishes.find((entry) => entry[language].test(text))?.wish ?? "know";
  return { wish, subject, first: subject, second: subject };
};

/** "Could you explain how tides work, please?" is about "how tides work" and, on second thoughts, "tides". */
export const subjectOf = (text: string, language: Language): string => {
  let subject = firstClause(text).trim();
  // One pass isn't enough: "Can you please explain tides" loses "Can you" in the first and
  // "please" and "explain" in the second. Patterns only remove text, so the loop must end; empty
  // text never enters it.
  for (let before = ""; before !== subject; ) {
    before = subject;
    for (const pattern of askingWords[language]) subject = subject.replace(pattern, "").trim();
  }
  // "Please help me" consists of asking words only and would strip down to nothing, so the clause
  // itself is returned.
  return subject || firstClause(text).trim();
};

/**
 * A full stop splits only before white space, which keeps "3.5" whole. Pieces of one character are
 * passed over: "1. What is a tide?" gives "What is a tide".
 */
const firstClause = (text: string): string =>
  text
    .slice(0, longestClause)
    .split(/[。！？!?；;\n]|\.\s|，(?=并|再|然后|先|要|请|最好)|,\s(?=and|then|but|with|please)/)
    .map((clause) => clause.trim())
    .find((clause) => clause.length > 1) ?? text.slice(0, longestClause);

/**
 * Cutting before the split also bounds the text that the comparing and stripping patterns have to
 * search.
 */
const longestClause = 300;

/** The first that fits a question decides. */
const wishes: readonly { readonly wish: Wish; readonly zh: RegExp; readonly en: RegExp }[] = [
  {
    wish: "fix",
    zh: /报错|异常|崩溃|出错|不工作|跑不起来|bug/i,
    en: /\b(?:fix|undefined|not a function|errors?|exceptions?|throws|crash(?:es)?|bug|stack trace|(?:does not|doesn't|not) work(?:ing)?)\b/i,
  },
  {
    wish: "decide",
    zh: /值得|该不该|应不应该|要不要|应该.*吗|划算/,
    en: /\b(?:should (?:i|we)|worth|is it (?:a good idea|better)|do i need)\b/i,
  },
  {
    wish: "code",
    zh: /代码|函数|脚本|程序|正则|SQL/i,
    en: /\b(?:code|function|script|program|regex|sql|query|component|algorithm)\b/i,
  },
  {
    wish: "write",
    zh: /写.{0,10}(?:信|周报|总结|故事|文章|作文|演讲|祝福|通知|文案|稿|歌|报告|日记|邀请)|起草|润色|改写/,
    en: /\b(?:write|draft|compose)\b.{0,24}\b(?:letter|e-?mail|message|story|speech|post|toast|invitation|article|song|review|report|note)\b|\b(?:rewrite|polish)\b/i,
  },
  // Whoever asks for a fact or a reason is not helped by a way to find one.
  {
    wish: "know",
    zh: /为什么|为何|怎么会|谁|多少|这道题|还剩/,
    en: /^(?:who|when|where|why|how (?:many|much|old|far|tall|long))\b/i,
  },
  {
    wish: "plan",
    zh: /怎么(?:做|办|开始|学|准备|安排)|如何|计划|步骤|安排|规划|准备/,
    en: /\b(?:how (?:do|can|should|would) (?:i|we|you)|how to|where do (?:i|we)|best way|plan|steps|prepare|organi[sz]e|schedule|get started)\b/i,
  },
  {
    wish: "ideas",
    zh: /推荐|建议|点子|想法|取名|起名|名字/,
    en: /\b(?:ideas?|suggest\w*|recommend\w*|names? for)\b/i,
  },
];

/**
 * Each pattern must name both groups, first and second. The last English one allows at most three
 * words before "or", so that an "or" late in a long sentence makes no comparison.
 */
const comparisons: Readonly<Record<Language, readonly RegExp[]>> = {
  en: [
    /(?:compare|differences? between|choose between|pick between)\s+(?<first>.+?)\s+(?:and|with|to|or|vs\.?)\s+(?<second>.+)/i,
    /^(?<first>.+?)\s+(?:vs\.?|versus|compared (?:to|with))\s+(?<second>.+)/i,
    /^(?:which is \w+[,:]?|is it better to|should (?:i|we) (?:use|choose|pick|take|buy|learn))\s+(?<first>.+?)\s+or\s+(?<second>.+)/i,
    /^(?<first>(?:\S+\s+){0,2}\S+)\s+or\s+(?<second>.+)/i,
  ],
  zh: [
    /^(?<first>.+?)\s*(?:和|与|跟|同|vs\.?|对比)\s*(?<second>.+?)(?:之间)?(?:的区别|的差别|的不同|有什么(?:区别|不同)|哪个|哪种|哪一个|相比|怎么选|比较|$(?<=vs.*))/i,
    /^(?<first>.+?)还是(?<second>.+)/,
  ],
};

const askingWords: Readonly<Record<Language, readonly RegExp[]>> = {
  en: [
    /^(?:please|hey|hi|hello|ok(?:ay)?|so|and|but|now|well|actually)\b[,!]?/i,
    /^(?:can|could|would|will) you\b/i,
    /^(?:understand|(?:the )?best way to)\b/i,
    /^(?:i (?:want|need|would like|'d like)|i'd like|help me(?: with)?|let's|we need|i'm trying)(?: to| you to)?\b/i,
    /^(?:explain|describe|tell me|show me|give me|write|draft|make|create|list|suggest|recommend|find|plan|compare|summari[sz]e|discuss|outline|name|define|design|build|teach me|translate)\b(?: me| us)?(?: about| to me)?/i,
    /^(?:what|who)(?:'s| is| are| was| were)\b/i,
    /^how (?:many|much|tall|old|far|long|high|big|deep|fast)(?: (?:is|are|was|were))?\b/i,
    /^(?:how|why|when|where) (?:do|does|did|can|could|should|would|is|are|to|come)\b(?: (?:i|we|you|one))?\b/i,
    /^(?:should|do|does|is|are) (?:i|we|it|there)\b(?: (?:worth|a good idea to|better to))?/i,
    /^(?:(?:a|an|the|some|two|three|five|ten) )?(?:long |short |detailed |quick |simple |brief |good )*(?:answer|text|essay|overview|summary|explanation|ideas?|list|examples?|differences?|introduction|report|guide)\b(?: (?:about|on|of|for|to|between))?/i,
    /^(?:(?:an?|the|some|real) )*(?:pictures?|photos?|images?|gifs?|drawings?) (?:of|showing)\b/i,
    /^(?:some|any|me|about|of|for|to|how|that|briefly)\b/i,
    /\b(?:please|for me|in detail|step by step|briefly|work|works|look like|with (?:a |some )?(?:pictures?|photos?|images?))$/i,
    /[\s.,:;"“”'…]+$/,
    /^[\s.,:;"“”'…]+/,
  ],
  zh: [
    /(?<=^(?:给我|帮我)?(?:看|找|展示|搜).*)的?(?:图片|照片|动图|图像)$/,
    /^(?:看看?|找找?|展示|搜索?)(?:一?[下张个些])?/,
    /^(?:请问|请|麻烦|帮我|帮忙|能不能|能否|可以|可不可以|你能|我想要?|我要|我们要?|给我|那么?|现在|想)/,
    /^(?:解释|介绍|说明|讲解|讲讲|说说|谈谈|写|画|列出|列举|推荐|计划|规划|比较|对比|总结|概括|设计|翻译|算|查|找|告诉我|用一句(?:通俗的)?话)(?:一下|下|一?[个篇份封首段张些])?/,
    /^(?:什么是|什么叫|为什么|为何|怎么样?|怎样|如何|到底|关于|一[个篇份封首段])/,
    /(?:是什么(?:意思)?|是怎么(?:回事|工作的)|怎么(?:办|做|样|工作)|有哪些|有什么|是?(?:哪里|谁|多少)|的(?:原理|区别|意思)|吗|呢|吧|一下|值得做|好不好|行不行)$/,
    /[\s，,、：:“”"'…]+$/,
    /^[\s，,、：:“”"'…的]+/,
  ],
};
