/*
 * Searches the engine's sources for Chinese error texts that have no full English form. Each file
 * is parsed, the texts inside failures are gathered, and those that still hold Chinese after
 * `translateErrorText` are reported with the file's name. The last test sends small sources the
 * same way, to prove that the check finds what it should and leaves the rest alone.
 */
import { globSync, readFileSync } from "node:fs";
import { type ESTree, parseSync, Visitor } from "vite";
import { expect, test } from "vitest";
import { translateErrorText } from "./translate-error.ts";

const chinese = /[\u4e00-\u9fff]/;
/** Calls whose Chinese has its English beside it. */
const translatedCalls: ReadonlySet<string> = new Set([
  "pickText",
  "pickLanguage",
  "text",
  "t",
  "failedSyncStep",
  "stepFailure",
]);

/** The Chinese texts with which a file lets something fail, each with "x1" for a value. */
const thrownTexts = (source: string): readonly string[] => {
  const { program } = parseSync("source.ts", source);
  const constants = new Map<string, string>();
  const texts: (readonly [node: ESTree.Span, text: string])[] = [];
  const failures: ESTree.Span[] = [];
  const translations: ESTree.Span[] = [];
  const addText = (node: ESTree.Node): void => {
    const text = textOf(node) ?? (node.type === "Identifier" && constants.get(node.name));
    if (text && chinese.test(text)) texts.push([node, text]);
  };
  // A pass of its own, before the other, so that a constant is known even where the failure stands
  // above its declaration. Names are kept per file, not per scope.
  new Visitor({
    VariableDeclarator: ({ id, init }) => {
      const text = init && textOf(init);
      if (text && id.type === "Identifier") constants.set(id.name, text);
    },
  }).visit(program);
  new Visitor({
    ThrowStatement: (node) => {
      failures.push(node);
    },
    NewExpression: (node) => {
      // Counts without a `throw` around it, because an error may be made in one place and thrown
      // in another.
      if (node.callee.type === "Identifier" && node.callee.name.endsWith("Error")) failures.push(node);
    },
    CallExpression: (node) => {
      if (node.callee.type === "Super") failures.push(node);
      if (node.callee.type === "Identifier" && translatedCalls.has(node.callee.name)) translations.push(node);
    },
    Literal: addText,
    TemplateLiteral: addText,
    Identifier: addText,
  }).visit(program);
  const isIn = (spans: readonly ESTree.Span[], node: ESTree.Span): boolean =>
    spans.some(({ start, end }) => start <= node.start && node.end <= end);
  // A text inside `throw new Error(pickText(…))` lies within both a failure and a translation, and
  // is dropped.
  const thrown = texts.filter(([node]) => isIn(failures, node) && !isIn(translations, node));
  return [...new Set(thrown.map(([, text]) => text))];
};

const textOf = (node: ESTree.Node): string | undefined => {
  if (node.type === "Literal") return typeof node.value === "string" ? node.value : undefined;
  if (node.type !== "TemplateLiteral") return undefined;
  // The fixed parts are joined around the values: "缺少 " and " 了" become "缺少 x1 了", which a
  // translation with a placeholder can match.
  return node.quasis.map(({ value }) => value.cooked ?? "").join("x1");
};

/**
 * One Chinese letter left in the result is enough, so a text that is translated only in part is
 * reported too.
 */
const untranslated = (source: string): readonly string[] =>
  thrownTexts(source).filter((text) => chinese.test(translateErrorText(text, "en")));

test("every Chinese text that the engine throws has an English form", () => {
  const files = globSync("engine/**/*.ts").filter((file) => !/\.test\.ts$|\/testing\//.test(file));
  const faults = files.flatMap((file) => untranslated(readFileSync(file, "utf8")).map((text) => `${file}: ${text}`));
  // Declare such a text with its English in engine/language/failures/, and throw it with `createError`.
  expect(faults).toEqual([]);
});

test.each([
  ['throw new Error("没有译文")', ["没有译文"]],
  ["const lost = `缺少 $" + "{name} 了`; const make = () => new LostError(lost);", ["缺少 x1 了"]],
  ['class Lost extends Error { constructor() { super("丢失") } }', ["丢失"]],
  ['throw new Error(pickText("没有译文", "Untranslated"))', []],
  ['throw new Error("方框不存在或已被删除")', []],
  ['console.warn("没有译文")', []],
])("this check sees through %s", (source, texts) => {
  expect(untranslated(source)).toEqual(texts);
});
