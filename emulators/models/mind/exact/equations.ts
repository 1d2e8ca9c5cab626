/*
 * Reads a derivative wish or an equation out of plain text and writes the working as display
 * maths. Both rest on one form, an array of ten factors whose index is the power, filled by one
 * reader and printed by one writer. The derivative is tried first, since its wording is the more
 * specific; otherwise both sides of the equation are brought together and solved as linear or
 * quadratic. A side that does not read completely as a polynomial gives null.
 */
import type { Language } from "../language.ts";

/** Solves an equation in one unknown, or finds a derivative, with the steps. Null for anything else. */
export const solvedEquation = (text: string, language: Language): string | null => {
  const question = text
    .slice(0, longestQuestion)
    .replace(/[\s?？。.]+$/, "")
    .replaceAll("²", "^2");
  return derivative(question, language) ?? solution(question, language);
};

const longestQuestion = 200;

const derivative = (question: string, language: Language): string | null => {
  const term =
    /(?:derivative of|differentiate)\s+(.+)$|^(?:求)?(.+?)\s*(?:的导数|求导)$/i
      .exec(question)
      ?.slice(1)
      .find(Boolean) ?? "";
  const letter = /[a-z]/i.exec(term)?.[0] ?? "x";
  // Without a match the term is empty, which is no polynomial, so the question goes on to the
  // equation solver.
  const factors = readPolynomial(term, letter);
  if (!factors) return null;
  // Dropping the constant moves each factor down one power. 3x^2+2x+1 is [1, 2, 3] and becomes [2,
  // 6], which is 6x + 2.
  const derived = factors.slice(1).map((factor, index) => factor * (index + 1));
  const rule =
    language === "zh"
      ? "每一项的指数乘到前面，再减一："
      : "Each power comes down as a factor and leaves one less behind:";
  return `${rule}\n\n$$\n\\frac{d}{d${letter}}\\left(${write(factors, letter)}\\right) = ${write(derived, letter)}\n$$`;
};

const solution = (question: string, language: Language): string | null => {
  // Takes out "for x" and words of two letters or more, so that "solve 2x+3=7 for x" leaves only
  // the equation.
  const equation = question.replace(/\bfor [a-z]\b|[a-z]{2,}/gi, " ");
  const [, left = "", right = ""] = /([-+\d.a-z^*\s]+)=([-+\d.a-z^*\s]+)$/i.exec(equation) ?? [];
  const letter = /[a-z]/i.exec(left + right)?.[0];
  if (!letter) return null;
  const [one, other] = [readPolynomial(left, letter), readPolynomial(right, letter)];
  if (!one || !other) return null;
  // The right side is subtracted from the left, so cubes and higher powers are fine as long as
  // they cancel out. If neither x nor its square remains, there is nothing to solve for.
  const [c = 0, b = 0, a = 0, ...higher] = one.map((factor, power) => factor - (other[power] ?? 0));
  if (higher.some((factor) => factor !== 0) || (a === 0 && b === 0)) return null;
  const given = [write(one, letter), write(other, letter)] as const;
  // For 2x+3=7, c is -4 and b is 2, which gives the steps 2x = 4 and x = 2.
  if (a === 0) return aligned([given, [write([0, b], letter), round(-c)], [letter, round(-c / b)]]);

  // The sign of this value decides between two roots, one and none. For x^2-5x+6=0 it is 25-24=1,
  // and the roots are 3 and 2.
  const inside = b * b - 4 * a * c;
  const formula = `\\frac{${round(-b)} \\pm \\sqrt{${round(inside)}}}{${round(2 * a)}}`;
  const steps = [given, [write([c, b, a], letter), "0"], [letter, formula]] as const;
  if (inside < 0) {
    const end =
      language === "zh"
        ? "根号里是负数，所以没有实数解。"
        : "The root of a negative number is not real, so there is no real solution.";
    return `${aligned(steps)}\n\n${end}`;
  }
  const roots = [1, -1].map((sign) => round((-b + sign * Math.sqrt(inside)) / (2 * a)));
  return aligned([
    ...steps,
    ...(inside === 0
      ? [[letter, roots[0] ?? ""] as const]
      : roots.map((root, index) => [`${letter}_${index + 1}`, root] as const)),
  ]);
};

/** One equation below the other, each only once. */
const aligned = (equations: readonly (readonly [left: string, right: string])[]): string => {
  // For "x=5" the given line and both steps read the same, and the set keeps one of them.
  const lines = new Set(equations.map(([left, right]) => `${left} &= ${right}`));
  return `$$\n\\begin{aligned}\n${[...lines].join(" \\\\\n")}\n\\end{aligned}\n$$`;
};

/** What stands before each power of the unknown, from the constant up. */
type Polynomial = readonly number[];

const readPolynomial = (text: string, letter: string): Polynomial | null => {
  const sum = text.replace(/[\s*]/g, "");
  const terms = [...sum.matchAll(new RegExp(`([+-]?)(\\d+(?:\\.\\d+)?)?(?:(${letter})(?:\\^(\\d))?)?`, "gi"))].filter(
    ([, , digits, unknown]) => digits || unknown,
  );
  // The pattern can match nothing at all and so skips what it cannot read. Comparing the joined
  // terms with the whole sum catches that: "2x+y" yields only "2x" and is turned down.
  if (terms.length === 0 || terms.map(([term]) => term).join("") !== sum) return null;
  // Ten places are enough because the pattern takes a single digit as exponent.
  const factors = Array.from({ length: 10 }, () => 0);
  for (const [, sign = "", digits, unknown, power = "1"] of terms) {
    const place = unknown ? Number(power) : 0;
    // Adding instead of setting merges like terms, so x+x gives a factor of 2. A bare unknown
    // counts as 1.
    factors[place] = (factors[place] ?? 0) + Number(`${sign}${digits || 1}`);
  }
  return factors;
};

const write = (factors: Polynomial, letter: string): string => {
  const terms = factors.map((factor, power) => {
    if (factor === 0) return "";
    const unknown = ["", letter][power] ?? `${letter}^{${power}}`;
    // A factor of 1 is left out before the unknown but kept for the constant.
    const size = Math.abs(factor) === 1 && unknown ? "" : round(Math.abs(factor));
    return `${factor < 0 ? "-" : "+"} ${size}${unknown} `;
  });
  const sum = terms.reverse().join("").trim();
  return sum.replace(/^\+ /, "").replace(/^- /, "-") || "0";
};

/**
 * Six significant digits, used for printing alone; the solving goes on with the full values.
 */
const round = (value: number): string => String(Number(value.toPrecision(6)) + 0);
