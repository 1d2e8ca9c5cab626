/** A part of an answer between blank lines, a heading, or fenced code. */
export interface MarkdownBlock {
  readonly start: number;
  /** Behind the blank line that ends it. */
  readonly end: number;
  readonly content: string;
}

/** A rough reading: quick, and good enough to find the paragraph that speaks of something. */
export const splitMarkdownBlocks = (text: string): readonly MarkdownBlock[] => {
  const blocks: MarkdownBlock[] = [];
  let open: number | null = null;
  let fence: string | null = null;
  const close = (contentEnd: number, end = contentEnd): void => {
    if (open !== null && contentEnd > open) blocks.push({ start: open, end, content: text.slice(open, contentEnd) });
    open = null;
  };

  let start = 0;
  for (const line of text.split(/(?<=\n)/)) {
    const end = start + line.length;
    const mark = fenceMark(line);
    if (fence !== null) {
      if (mark === fence) {
        close(end);
        fence = null;
      }
    } else if (mark !== null) {
      close(start);
      open = start;
      fence = mark;
    } else if (isHeadingLine(line)) {
      close(start);
      open = start;
      close(start + line.trimEnd().length, end);
    } else if (!line.trim()) close(start, end);
    else open ??= start;
    start = end;
  }
  close(text.length);
  return blocks;
};

/** The character of the fence that the line opens or closes. */
const fenceMark = (text: string): string | null => /^\s*(?:```|~~~)/.exec(text)?.[0].at(-1) ?? null;

/** Models also number their headings: "一、潮汐", "2. Tides". */
export const isHeadingLine = (text: string): boolean => {
  const line = text.trim();
  return !line.includes("\n") && /^(?:#{1,6}\s|(?:[一二三四五六七八九十]+|\d+)[、.．]\s*\S)/.test(line);
};

/** The first block from here on that explains something, else the first that could. */
export const firstProseBlock = (blocks: readonly MarkdownBlock[]): MarkdownBlock | undefined =>
  blocks.find(({ content }) => isProse(content)) ??
  blocks.find(({ content }) => !isHeadingLine(content) && !isCode(content) && !linkDefinition.test(content));

export const isProse = (text: string): boolean =>
  !isHeadingLine(text) && !notProse.test(text) && !linkDefinition.test(text) && normalizeMatchText(text).length >= 16;

export const isCode = (text: string): boolean => fenceMark(text) !== null;

/** Code, quotations, lists and tables. */
const notProse = /^\s*(?:```|~~~|>|[-+*]\s|\d+[.)]\s|\|)/;
const linkDefinition = /^\s*\[[^\]\n]*\]:/;

/** The words alone, so that two ways to write something are the same text. */
export const normalizeMatchText = (text: string): string =>
  text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/```[\s\S]*?```|~~~[\s\S]*?~~~/g, " ")
    .replace(/[`*_>#|[\](){}:：“”‘’'".,，。!?！？;；/\\\-\s]+/g, " ")
    .trim();
