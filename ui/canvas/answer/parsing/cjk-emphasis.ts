/**
 * Whether stars between these two characters can open and close emphasis, beyond what markdown allows them. Between a
 * punctuation mark and a letter it takes them for none, as it expects a space there. Chinese has none, and models write
 * `**注意：**这里` all the time. Beside such a letter, the side of the mark decides.
 */
export const starsBesideCjk = (before: string, after: string): { readonly open: boolean; readonly close: boolean } => {
  const applies = /\S/.test(before) && /\S/.test(after) && cjk.test(before + after);
  return { open: applies && !closingMark.test(after), close: applies && !openingMark.test(before) };
};

const cjk = /[\u2e80-\u9fff\uac00-\ud7af\uff00-\uffef]/;
const openingMark = /[\p{Ps}\p{Pi}]/u;
const closingMark = /[\p{Pe}\p{Pf}，。、：；！？]/u;
