/**
 * Tells whether a place lies in a code block that is written with four blanks before each line. Inside a list they count
 * from where the item's text begins. To be asked for places that only grow: each line is read once.
 */
export const createIndentedCodeFinder = (text: string): ((place: number) => boolean) => {
  /** Where the text of each open list item begins, the outermost first. */
  const items: number[] = [];
  let fence = "";
  let mayBegin = true;
  let isCode = false;
  let next = 0;

  const readLine = (line: string): void => {
    const [, margin = "", rest = ""] = /^((?: {0,3}>)*[ \t]*)(.*)/.exec(line) ?? [];
    const blanks = margin.slice(margin.lastIndexOf(">") + 1).replaceAll("\t", "    ");
    const indent = blanks.length - (margin.includes(">") && blanks !== "" ? 1 : 0);
    if (fence !== "") {
      if (rest.startsWith(fence)) fence = "";
      return;
    }
    if (rest === "") {
      mayBegin = true;
      return;
    }
    const marker = listMarker.exec(rest)?.[0];
    if (mayBegin || marker) while (indent < (items.at(-1) ?? 0)) items.pop();
    isCode = (mayBegin || isCode) && indent - (items.at(-1) ?? 0) >= 4;
    mayBegin = /^#{1,6}\s/.test(rest);
    if (isCode) return;
    if (marker) items.push(indent + marker.length);
    fence = /^(?:```|~~~)/.exec(rest)?.[0] ?? "";
  };

  return (place) => {
    while (next <= place) {
      const end = text.indexOf("\n", next);
      readLine(text.slice(next, end < 0 ? text.length : end));
      next = end < 0 ? text.length + 1 : end + 1;
    }
    return isCode;
  };
};

const listMarker = /^(?:[*+-]|\d{1,9}[.)])(?: {1,4}|\t)(?=\S)/;
