/*
 * Checks how a message is read before any search: whether it asks for pictures, declines them or
 * leaves it open, what the answering model is then told, and which subject is looked for. The
 * cases are tables of sentences in Chinese and English, many of them near misses of one another,
 * so a changed pattern shows its side effects here.
 */
import { expect, test } from "vitest";
import { classifyMediaIntent, isMediaRequired, type MediaIntent, mediaPromptInstructions } from "./media-intent.ts";
import { deriveMediaSubject } from "./visual-subject.ts";

/**
 * Many rows guard one detail of the patterns. "add images" stays open because that verb needs an
 * article or adjective before the picture word, as in "add a clear diagram". A library or a book
 * on graph theory shares a character with pictures but asks for none. A flowchart is drawn and so
 * disabled, yet a real photo of one is required. Declining an ASCII diagram does not decline
 * pictures.
 */
const messages: Readonly<Record<MediaIntent, readonly string[]>> = {
  required: [
    "请用图片解释喷气发动机",
    "用一张真实的照片说明什么是彩虹",
    "用图解释一下光合作用",
    "给我看看翠鸟的照片",
    "画一只猫的插图",
    "来一张真实照片",
    "图解心脏的结构",
    "找几张长城的图",
    "给我看鱼类图片",
    "配图说明火山怎么喷发",
    "画一个流程图的真实照片",
    "Show me some real photos of a lynx",
    "show  me a picture of the Eiffel Tower",
    "search for images of comets",
    "add a clear diagram, please",
    "Please attach real gifs of a beating heart",
    "Explain how a lock works using a gif",
    "visualize the ear with some pictures",
    // The later wish counts.
    "不要配图，但是给我看一张真实照片",
    "No pictures but show me a photo of the bridge",
    "I said no images before and show a photo now",
  ],
  disabled: [
    "不要配图",
    "解释光合作用，别放图片",
    "不想要任何照片",
    "无图",
    "纯文字回答就好",
    "给我看一张猫的照片，算了，不用图片",
    "Explain tides without any pictures",
    "Please don't include images",
    "I'd rather not have a diagram here",
    "text only",
    "show me a photo of a cat, instead no photos",
    // What is drawn from letters or data is no photo.
    "用 mermaid 画个流程图",
    "请画一个 ASCII 示意图",
    "文字图",
    "画一个柱状图",
    "draw an ascii diagram of a tree",
    "ascii art please",
    "Make a sequence diagram of the login",
    "render this graph with mermaid",
    "Explain UML",
  ],
  allowed: [
    "",
    "。！\n",
    "翠鸟长什么样？",
    "What does a kingfisher look like?",
    "附近有图书馆吗",
    "找一本图论的书",
    "不要用 ASCII 图",
    "no ascii diagram please",
    "add images",
    "The showroom finds pictures dull",
    `${"tide ".repeat(400)}show me a picture`,
  ],
};

test.each(Object.entries(messages))("pictures are %s", (intent, texts) => {
  // Gathers the misread sentences, so that a failure lists them all and not just the first.
  const misread = texts.filter((text) => classifyMediaIntent(text) !== intent);
  expect(misread).toEqual([]);
});

test("a message with an address in it asks no model for a picture", () => {
  const wish = "Show me a picture of the harbour";
  expect([isMediaRequired(wish), isMediaRequired(`${wish} www.example.org`)]).toEqual([true, false]);
  expect(mediaPromptInstructions(wish)).toContain("The user requested a real sourced visual.");
  expect(mediaPromptInstructions("What is a harbour?")).toContain("<!--mos-media:m1--> exactly once");
  expect(mediaPromptInstructions("No pictures")).toBeNull();
  // The address comes 3,000 characters after the wish and still gives null.
  expect(mediaPromptInstructions(`${wish}${" and of the sea".repeat(200)}: ann@example.org`)).toBeNull();
});

/**
 * Request words, articles and quotation marks fall away. Undefined stands for a message that names
 * nothing, such as a pronoun or a bare wish for a photo.
 */
const subjects: readonly (readonly [question: string, subject: string | undefined])[] = [
  ["How does a jet engine work?", "jet engine"],
  ["Show me a picture of the Eiffel Tower", "Eiffel Tower"],
  ["What does a kingfisher look like?", "kingfisher"],
  ["Could you please use some real photos to explain the northern lights", "northern lights"],
  ["Add a picture of the Eiffel Tower", "Eiffel Tower"],
  ["Use a real photo please", undefined],
  ["tell me about “Guernica”", "Guernica"],
  ["What is the topic?", undefined],
  ["翠鸟长什么样？", "翠鸟"],
  ["请你再用一张真实的图片来解释一下心脏瓣膜是怎么工作的。", "心脏瓣膜"],
  ["帮我介绍一下《清明上河图卷》吧", "清明上河图卷"],
  ["找图书馆的照片", "找图书馆"],
  ["解释它的工作方式", undefined],
  ["请再用一张真实图片", undefined],
];

test.each(subjects)("%j is about %j", (userMessage, subject) => {
  expect(deriveMediaSubject({ userMessage })).toBe(subject);
});

test("a message that names nothing leads to the turn above, and one that may not be passed on to nothing", () => {
  const above = { parentUserMessage: "And this?", parentContext: "The Eiffel Tower" };
  // The user's earlier message goes before the context; the context is used only when that message
  // is blank.
  expect(deriveMediaSubject({ userMessage: "explain it", ...above })).toBe("And this");
  expect(deriveMediaSubject({ userMessage: "explain it", parentUserMessage: " ", parentContext: "A lynx" })).toBe(
    "lynx",
  );
  // These yield nothing although the turn above would offer a subject: 300 characters of text,
  // something personal, and what looks like a key.
  for (const userMessage of ["tide ".repeat(60), "my phone is a brick", "token-abcd1234"]) {
    expect(deriveMediaSubject({ userMessage, ...above })).toBeUndefined();
  }
});
