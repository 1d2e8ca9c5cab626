/** Works out a sum in figures or in words, such as "12 times 12" or "240的15%". Null when the text is no sum. */
export const calculation = (text: string): string | null => {
  const sum = inFigures(text);
  // Without the date test "2024-05-01" would be worked out as a subtraction. The same pattern
  // turns away figures with a leading zero, such as "007", but not "0.5" or "1.05".
  if (sum.length > longestSum || !isSum.test(sum) || isDateOrNumber.test(sum)) return null;
  const value = evaluate(sum);
  return value === null ? null : `$${formulaOf(sum)} ${resultOf(value)}$`;
};

/**
 * The lookahead wants an operator after an operand, or one of the signs !, √ and %, so "42" fails
 * while "5!" and "√2" pass. The rest allows signs and digits alone, so any word that the wordings
 * left over makes the text no sum.
 */
const isSum = /^(?=.*(?:[\d)!%π][-+*/^]|[!√%]))[\d.+\-*/^()!%√π]+$/;
const isDateOrNumber = /^\d{4}-\d\d?-\d\d?$|(?<![\d.])0\d/;
const longestSum = 200;

/** The words of asking go, the words for operations become signs. */
const inFigures = (text: string): string =>
  wordings
    .reduce((sum, [words, sign]) => sum.replace(words, sign), text.slice(0, longestSum * 2).toLowerCase())
    .replace(/\s+/g, "");

/**
 * Applied from top to bottom, and the order matters. Longer wordings must come before the shorter
 * ones they contain: "percent of" before "percent", and "的平方" before the bare "的" that becomes a
 * power sign. "240的15%" turns into "15%*240", which is 36, and "2的3次方" into "2^3".
 */
const wordings: readonly (readonly [RegExp, string])[] = [
  [/^(?:hey|hi|please|ok|so|and|请问|那么?)[,，\s]+/, ""],
  [/^(?:what(?:'s| is)|calculate|compute|work out|how much is|请?(?:计算|算一下|算))\s*/, ""],
  [/(?:\s*(?:=|等于|是|得)\s*(?:多少|几|\?|？)*|[\s?？。.!]*(?<=[\s?？。.]))+$/, ""],
  [/(?:是多少|多少|等于几)$/, ""],
  [/(?<=\d),(?=\d{3}(?!\d))/g, ""],
  [/^(.+)的\s*([\d.]+)\s*%$/, "$2%*$1"],
  [/^([\d.]+)的平方根$/, "√$1"],
  [/(?:the )?square root of|sqrt|根号/g, "√"],
  [/\s*(?:percent of|% of)\s*/g, "%*"],
  [/percent/g, "%"],
  [/\bpi\b/g, "π"],
  [/ squared|的平方|²/g, "^2"],
  [/ cubed|的立方|的三次方|³/g, "^3"],
  [/to the power of|的/g, "^"],
  [/次方/g, ""],
  [/multiplied by|times|乘以?|[×x·]/g, "*"],
  [/divided by|除以|÷/g, "/"],
  [/plus|加上?/g, "+"],
  [/minus|减去?|[−–]/g, "-"],
];

/**
 * Roots and powers get their braces while the signs are still bare. Plus and minus come last and
 * are spaced only after an operand, so "-3+4" becomes "-3 + 4" with the leading minus kept tight.
 */
const formulaOf = (sum: string): string =>
  sum
    .replace(/√(\d+(?:\.\d+)?)/g, "\\sqrt{$1}")
    .replace(/√\(([^()]*)\)/g, "\\sqrt{$1}")
    .replace(/\^(\d+)/g, "^{$1}")
    .replaceAll("%", "\\%")
    .replaceAll("π", "\\pi ")
    .replaceAll("*", " \\times ")
    .replaceAll("/", " \\div ")
    .replace(/(?<=[\w}%)!])([+-])/g, " $1 ");

const resultOf = (value: number): string => {
  const short = String(Number(value.toPrecision(12)));
  // A fraction counts as exact when its short form has fewer than 12 characters and lies within
  // rounding error of the value. 0.1+0.2 passes as 0.3, while 1/3 needs 14 characters and is
  // written as about 0.3333333.
  const isExact =
    Number.isSafeInteger(value) || (short.length < 12 && Math.abs(value - Number(short)) <= Math.abs(value) * 4e-16);
  const written = Number.isSafeInteger(value) ? String(value) : isExact ? short : value.toPrecision(7);
  // Large and tiny values come in exponent form: 2^100 is "1.267651e+30" here and is written as
  // 1.267651 times 10 to the 30.
  const [digits = "", power] = written.split("e");
  return `${isExact ? "=" : "\\approx"} ${Number(digits)}${power ? ` \\times 10^{${Number(power)}}` : ""}`;
};

/** By the usual rules; null where the signs do not fit together. */
const evaluate = (sum: string): number | null => {
  const tokens = sum.match(/\d+(?:\.\d+)?|[-+*/^()!%√π]/g) ?? [];
  let next = 0;
  const operand = (): number => {
    const token = tokens[next++];
    if (token === "-") return -power();
    if (token === "√") return Math.sqrt(marked());
    if (token === "π") return Math.PI;
    if (token !== "(") return Number(token);
    const value = terms();
    return tokens[next++] === ")" ? value : Number.NaN;
  };
  const marked = (): number => {
    let value = operand();
    // Marks after an operand bind tighter than a power, so 2^3! is 2^6, or 64.
    for (; tokens[next] === "!" || tokens[next] === "%"; next += 1) {
      value = tokens[next] === "%" ? value / 100 : factorial(value);
    }
    return value;
  };
  const power = (): number => {
    const base = marked();
    if (tokens[next] !== "^") return base;
    next += 1;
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
  // Tokens left over, an unclosed bracket, a division by zero or the root of a negative number all
  // end here as null.
  return next === tokens.length && Number.isFinite(value) ? value : null;
};

const factorial = (value: number): number => {
  // 170! is the largest factorial that a double can hold. The NaN passes through the remaining
  // steps and makes the whole sum null.
  if (!Number.isInteger(value) || value < 0 || value > 170) return Number.NaN;
  let product = 1;
  for (let factor = 2; factor <= value; factor += 1) product *= factor;
  return product;
};
