/*
 * Answers from the earlier turns and from the memory in the system text, by quoting them. `recall`
 * tries three kinds of question in a fixed order: a review of the conversation, the first
 * question, then facts about the person. For the last, it gathers statements and quotes the one
 * that shares most with the question.
 */
import type { Asked } from "./asked.ts";
import { type Language, sentencesOf } from "./language.ts";
import { openingOf } from "./length.ts";

/** Answers questions about the conversation itself, and about what people have told of themselves. Null for others. */
export const recall = (asked: Asked): string | null => {
  const { text, language, earlier } = asked;
  if (text.length > 200) return null;
  if (earlier.length > 0 && aboutConversation.test(text)) return review(asked);
  if (earlier.length > 0 && aboutFirst.test(text)) return `> ${earlier[0]?.question}`;
  if (!aboutMe.test(text) || !isQuestion(text)) return null;
  const told = statementsOf(asked)
    .map((statement) => ({ statement, likeness: likeness(statement, text, language) }))
    .toSorted((one, other) => other.likeness - one.likeness)[0];
  // A question about the person gets an answer even when nothing fits; null would mean that it was
  // no such question.
  if (!told || told.likeness === 0) {
    return language === "zh" ? "这条路径上你还没有告诉我。" : "You have not told me on this path.";
  }
  return language === "zh" ? `你说过：“${told.statement}”` : `You told me: “${told.statement}”`;
};

const aboutConversation =
  /\b(?:summari[sz]e|sum up|recap)\b.{0,30}\b(?:conversation|chat|discussion|so far)\b|(?:总结|概括|回顾).{0,10}(?:对话|聊天|谈话|到目前为止|聊的)/i;
const aboutFirst =
  /\bwhat (?:did i|was my|have i).{0,20}(?:first|beginning)|我(?:最开始|第一个|一开始|最先).{0,8}(?:问|说)/i;
const aboutMe =
  /\b(?:what|who|where|when|how old)\b.{0,12}\b(?:my (?:name|job|age|birthday|home ?town|favou?rite \w+|\w+(?:'|’)s name)|do i (?:live|work)|am i)\b|\bdo you (?:know|remember) (?:me|my name)\b|我(?:叫|是谁|住|的(?:名字|工作|生日|家)|喜欢|在哪).{0,10}(?:什么|谁|哪|几|多少|吗)|我是谁/i;

const review = ({ earlier, language }: Asked): string => {
  // Line breaks in a question become spaces, since each turn has to stay one item of the numbered
  // list.
  const lines = earlier.map(({ question, answer }, index) => {
    const said = sentencesOf(openingOf(answer).replace(/^[#>\s|*-]+/, ""))[0] ?? "";
    return `${index + 1}. **${question.replace(/\s+/g, " ").slice(0, 80)}** ${said}`;
  });
  const opening = language === "zh" ? "到现在为止：" : "So far:";
  return `${opening}\n\n${lines.join("\n")}`;
};

/** What was said on this path and what the memory adds, newest first, without the questions. */
const statementsOf = ({ earlier, system }: Asked): readonly string[] => {
  // Takes the run of "- " lines right below the heading; the first other line ends it.
  const remembered = /# 相关记忆[^\n]*\n((?:- [^\n]+\n?)+)/.exec(system)?.[1] ?? "";
  return [
    ...earlier.map(({ question }) => question).reverse(),
    remembered.replace(/^- (?:用户说：|The user said: )?/gm, ""),
  ]
    .flatMap(sentencesOf)
    .filter((sentence) => !isQuestion(sentence));
};

/**
 * A closing 。 or ! is checked first, so "没什么。" is a statement although it contains 什么.
 */
export const isQuestion = (sentence: string): boolean =>
  !/[。！!]\s*$/.test(sentence) &&
  /[?？]\s*$|[吗呢]\s*$|^(?:what|who|where|when|why|how|which|do|does|did|is|are|am|can|could|should|would|will)\b|什么|谁|哪|怎么|几岁/i.test(
    sentence.trim(),
  );

/** Words in common, or in Chinese pairs of characters: "我叫" is what a name and the question for it share. */
const likeness = (statement: string, question: string, language: Language): number => {
  // "我叫小明。" gives 我叫, 叫小, 小明 and 明。, of which "我叫什么名字？" shares the first, so the likeness is 1.
  const parts = (text: string): ReadonlySet<string> =>
    new Set(
      language === "zh"
        ? [...text].flatMap((character, index, all) =>
            /[\p{L}]/u.test(character) ? character + (all[index + 1] ?? "") : [],
          )
        : (text.toLowerCase().match(/[a-z]{3,}/g) ?? []).filter((word) => !common.has(word)),
    );
  return parts(statement).intersection(parts(question)).size;
};

/**
 * Without these, "You know the plan." would seem to answer "Do you know my name?".
 */
const common = new Set("the and what who where when you know remember are was for that this".split(" "));
