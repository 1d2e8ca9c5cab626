/*
 * Converts an amount by way of one base unit for each kind of measure. The text is split into an
 * amount and two unit names, both names are looked up in the table, and a single formula serves
 * lengths as well as temperatures. The amount is repeated as it was typed, and the result is
 * rounded to five significant digits.
 */
import type { Language } from "../language.ts";

/** Converts an amount, as in "10 miles to km" or "5斤是多少公斤". Null for anything else. */
export const conversion = (text: string, language: Language): string | null => {
  // The Chinese source unit is matched as short as possible, so that in "5斤是多少公斤" it stops at "斤"
  // and leaves "是多少" to the middle part. Without a match all three parts are empty, and an empty
  // name finds no unit.
  const [, amount = "", from = "", to = ""] =
    /(-?\d+(?:\.\d+)?)\s*(?:degrees?\s+)?([a-z°]+|\p{Script=Han}{1,3}?)\s*(?:to|in|into|equals?|is how many|换成|换算成|等于多少|是多少|等于几|是几|有多少|=)\s*(?:degrees?\s+)?([a-z°]+|\p{Script=Han}{1,3})\s*[?？。.]*$/iu.exec(
      text.slice(0, 200),
    ) ?? [];
  const [source, target] = [findUnit(from), findUnit(to)];
  if (!source || !target || source.measures !== target.measures) return null;
  // Into the base unit, then out of it. 10 miles are 16093.44 m, divided by 1000 and shown as
  // 16.093 km. 212 °F is 117.78 - 17.78, or 100 °C.
  const value = (Number(amount) * source.size + (source.zero ?? 0) - (target.zero ?? 0)) / target.size;
  const name = (unit: Unit): string => (language === "zh" ? unit.zh : unit.en);
  return `${amount} ${name(source)} = **${Number(value.toPrecision(5))} ${name(target)}**`;
};

interface Unit {
  readonly measures: "length" | "weight" | "warmth" | "volume" | "speed";
  readonly en: string;
  readonly zh: string;
  /**
   * Must be anchored at both ends, or "m" would also match "mi" and "ml".
   */
  readonly names: RegExp;
  /** In metres, kilograms, degrees Celsius, litres or kilometres per hour. */
  readonly size: number;
  /**
   * Where the zero of this scale lies in the base unit, needed when the two scales do not start at
   * the same point: 0 °F is -160/9 °C.
   */
  readonly zero?: number;
}

const findUnit = (name: string): Unit | undefined => units.find(({ names }) => names.test(name));

/**
 * Within a kind, each size is relative to the unit of size 1, so a new entry has to use the same
 * base.
 */
const units: readonly Unit[] = [
  { measures: "length", en: "km", zh: "公里", names: /^(?:km|kilomet(?:er|re)s?|公里|千米)$/i, size: 1_000 },
  { measures: "length", en: "m", zh: "米", names: /^(?:m|met(?:er|re)s?|米)$/i, size: 1 },
  { measures: "length", en: "cm", zh: "厘米", names: /^(?:cm|centimet(?:er|re)s?|厘米|公分)$/i, size: 0.01 },
  { measures: "length", en: "miles", zh: "英里", names: /^(?:mi|miles?|英里)$/i, size: 1_609.344 },
  { measures: "length", en: "feet", zh: "英尺", names: /^(?:ft|feet|foot|英尺)$/i, size: 0.3048 },
  { measures: "length", en: "inches", zh: "英寸", names: /^(?:inch(?:es)?|英寸)$/i, size: 0.0254 },
  { measures: "weight", en: "kg", zh: "公斤", names: /^(?:kgs?|kilos?|kilograms?|公斤|千克)$/i, size: 1 },
  { measures: "weight", en: "g", zh: "克", names: /^(?:g|grams?|克)$/i, size: 0.001 },
  { measures: "weight", en: "lb", zh: "磅", names: /^(?:lbs?|pounds?|磅)$/i, size: 0.45359237 },
  { measures: "weight", en: "jin", zh: "斤", names: /^(?:jin|斤|市斤)$/i, size: 0.5 },
  { measures: "weight", en: "oz", zh: "盎司", names: /^(?:oz|ounces?|盎司)$/i, size: 0.028349523 },
  { measures: "warmth", en: "°C", zh: "°C", names: /^(?:°?c|celsius|centigrade|摄氏度?)$/i, size: 1 },
  { measures: "warmth", en: "°F", zh: "°F", names: /^(?:°?f|fahrenheit|华氏度?)$/i, size: 5 / 9, zero: -160 / 9 },
  { measures: "volume", en: "litres", zh: "升", names: /^(?:l|lit(?:er|re)s?|升)$/i, size: 1 },
  { measures: "volume", en: "ml", zh: "毫升", names: /^(?:ml|millilit(?:er|re)s?|毫升)$/i, size: 0.001 },
  { measures: "volume", en: "gallons", zh: "加仑", names: /^(?:gal|gallons?|加仑)$/i, size: 3.785411784 },
  { measures: "speed", en: "km/h", zh: "公里/小时", names: /^(?:kmh|kph)$/i, size: 1 },
  { measures: "speed", en: "mph", zh: "英里/小时", names: /^mph$/i, size: 1.609344 },
];
