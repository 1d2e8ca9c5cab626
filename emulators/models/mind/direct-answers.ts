/*
 * Answers a message whose reply is settled by its own text, and gives null for the rest. Three
 * readers are tried in turn and the first result wins, so a text to be echoed is given back even
 * when it looks like a sum. The calculator first turns its wording into plain signs, then runs
 * them through a small recursive descent parser and prints formula and result between dollar
 * signs.
 */
import type { Asked } from "./asked.ts";

/** Requests with one right answer: a given text, a count, a sum. Null for all others. */
export const directAnswer = ({ text }: Asked): string | null =>
  givenText(text) ?? countedNumbers(text) ?? calculation(text);

const givenText = (text: string): string | null =>
  (/^(?:echo|say exactly|reply exactly|repeat exactly)[:：]?\s+([\s\S]+)$/i.exec(text) ??
    /^(?:原样输出|原样回复|只回复)[:：]\s*([\s\S]+)$/.exec(text) ??
    /^(?:reply|answer|respond) with (?:only |just )?["“](.+?)["”]\.?$/i.exec(text))?.[1] ?? null;

/** "Count to 3000" gives an answer of any length that shows at once whether something is missing. */
const countedNumbers = (text: string): string | null => {
  // Without a match this is Number(undefined), which is NaN and fails the test below just as 0
  // does.
  const last = Number(
    /^(?:please )?count (?:up )?to (\d{1,6})\b|^(?:请)?(?:从\s*1\s*)?数到\s*(\d{1,6})/i
      .exec(text)
      ?.slice(1)
      .find(Boolean),
  );
  return last > 0 ? Array.from({ length: last }, (_, index) => index + 1).join(" ") : null;
};

const calculation = (text: string): string | null => {
  const sum = text
    .replace(/^(?:what(?:'s| is)|calculate|compute|how much is|请?(?:计算|算一下|算))\s*/i, "")
    .replace(/(?:\s*(?:=|等于|是)\s*(?:多少|几|\?|？)*|[\s?？。.])+$/, "")
    .replaceAll("×", "*")
    .replaceAll("÷", "/")
    .replaceAll("−", "-")
    .replaceAll(",", "");
  // The second test wants a sign between two operands, so a bare "42" is no sum.
  if (!/^[\d.\s+\-*/^()]+$/.test(sum) || !/\d\s*[-+*/^]\s*[\d(-]/.test(sum)) return null;
  const value = evaluate(sum);
  if (value === null) return null;
  const formula = sum
    .replace(/\s+/g, "")
    .replaceAll("*", " \\times ")
    .replaceAll("/", " \\div ")
    .replace(/([+-])/g, " $1 ");
  // Twelve significant digits hide binary rounding: 0.1+0.2 is shown as 0.3.
  return `$${formula.replace(/\^(\d+)/g, "^{$1}")} = ${Number(value.toPrecision(12))}$`;
};

/** Sums, products and powers by the usual rules; null where they do not fit together. */
const evaluate = (sum: string): number | null => {
  const tokens = sum.match(/\d+(?:\.\d+)?|[-+*/^()]/g) ?? [];
  let next = 0;
  const operand = (): number => {
    const token = tokens[next++];
    // The minus takes a whole power with it, so -2^2 is -4.
    if (token === "-") return -power();
    if (token !== "(") return Number(token);
    const value = terms();
    return tokens[next++] === ")" ? value : Number.NaN;
  };
  const power = (): number => {
    const base = operand();
    if (tokens[next] !== "^") return base;
    next += 1;
    // Calling itself for the exponent groups from the right: 2^3^2 is 2^9, or 512.
    return base ** power();
  };
  const factors = (): number => {
    let value = power();
    while (tokens[next] === "*" || tokens[next] === "/")
      value = tokens[next++] === "*" ? value * power() : value / power();
    return value;
  };
  const terms = (): number => {
    let value = factors();
    while (tokens[next] === "+" || tokens[next] === "-")
      value = tokens[next++] === "+" ? value + factors() : value - factors();
    return value;
  };
  const value = terms();
  return next === tokens.length && Number.isFinite(value) ? value : null;
};
