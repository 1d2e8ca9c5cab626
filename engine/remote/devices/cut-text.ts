/** Stands in front of a text whose beginning this phone has never seen. */
export const truncationMarker = "…\n\n";

export const isCut = (text: string): boolean => text.startsWith(truncationMarker);

/** Enough to find the place again. Fewer characters would also be found across a gap. */
const overlapLength = 60;

/** A cut text with a newer part of the same one. It grows where they overlap, and else begins with that part. */
export const joinCutText = (known: string, tail: string): string => {
  if (isCut(known)) {
    if (known.includes(tail)) return known;
    const overlap = tail.slice(0, overlapLength);
    let place = known.indexOf(overlap, known.length - tail.length);
    while (place >= 0 && !tail.startsWith(known.slice(place))) place = known.indexOf(overlap, place + 1);
    if (place >= 0) return known.slice(0, place) + tail;
  }
  return truncationMarker + tail;
};

const fence = /^ {0,3}(?:`{3,}|~{3,})[ \t]*([^\s`]*)[^`\n]*$/gm;

/** The text to draw. Where it was cut inside of code, that code is opened again, or code and prose would change places. */
export const withCutCodeOpened = (text: string): string =>
  isCut(text) && beginsInCode(text) ? `${truncationMarker}\`\`\`\n${text.slice(truncationMarker.length)}` : text;

/** A fence that names a language always opens a block. Others mostly have the code on one side and a blank line on the other. */
const beginsInCode = (text: string): boolean => {
  const fences = [...text.matchAll(fence)];
  const opening = fences.findIndex(([, language]) => language);
  if (opening >= 0) return opening % 2 === 1;
  const [first] = fences;
  if (!first) return false;
  const [before, after] = [text.slice(0, first.index), text.slice(first.index + first[0].length)];
  return !/\n[ \t]*\n$/.test(before) && /^(?:\n?$|\n[ \t]*\n)/.test(after);
};
