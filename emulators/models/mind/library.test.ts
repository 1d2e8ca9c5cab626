/*
 * Checks the library on disk and the answers given in Chinese and English. The first test compares
 * the two language folders and their titles; the second sends a row of questions through `answer`
 * and compares the texts. Adding or renaming a page in one language alone fails here.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { answer } from "./answer.ts";

const shelf = join(import.meta.dirname, "../library");
/**
 * Sorted, so that the comparison does not hang on the order in which a folder is read.
 */
const files = (language: string): readonly string[] =>
  readdirSync(join(shelf, language), { recursive: true, encoding: "utf8" }).toSorted();

test("both languages know the same subjects, by titles that fit a canvas", () => {
  expect(files("zh")).toEqual(files("en"));
  // A page without a title line yields undefined here, which fails the match below.
  const topics = ["zh", "en"].flatMap((language) =>
    files(language)
      .filter((name) => /^(?!general)[\w-]+\/[\w-]+\.md$/.test(name))
      .map((name) => /^title: (.+)$/m.exec(readFileSync(join(shelf, language, name), "utf8"))?.[1]),
  );
  for (const title of topics) expect(title).toMatch(/^.{2,24}$/u);
});

test.each([
  [
    "Is a small ferry worth it?",
    "Compare cats and dogs",
    "Should I move to Oslo?",
    "Why do cats purr?",
    "Draft a letter to my landlord",
    "Write a story about rain",
    "Write a regex for dates",
    "Ideas for a party",
    "Plan my week",
    "What is jazz?",
    "Hm",
  ],
  [
    "渡轮值得开吗？",
    "猫和狗有什么区别",
    "该不该搬家？",
    "猫为什么打呼噜？",
    "帮我写一封信给房东",
    "写一个下雨的故事",
    "写一个日期正则",
    "推荐几个生日点子",
    "怎么安排这一周",
    "什么是爵士乐？",
    "嗯",
  ],
])("each kind of question gets a text of its own, without gaps: %s …", (...questions) => {
  const texts = questions.map((text) => {
    const question = { model: "m", system: "", tools: [], webSearch: false, thinking: true, maxOutputTokens: null };
    const given = answer({ ...question, turns: [{ role: "user", text, files: [] }] }).text;
    expect(given, text).not.toMatch(/\{(?:model|question|subject|first|second|topic|point|angle)\}/i);
    return given;
  });
  // A set drops equal texts, so two questions with the same answer make it smaller than the list.
  expect(new Set(texts).size).toBe(questions.length);
});
