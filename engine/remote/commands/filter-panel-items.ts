import fuzzysort from "fuzzysort";

/** What a search looks at of an item. */
export interface PanelItemDescription {
  readonly title?: string | undefined;
  readonly id?: string | undefined;
  readonly description?: string | undefined;
  readonly text?: string | undefined;
  readonly fields?: readonly { readonly value?: string | undefined }[] | undefined;
}

/**
 * The items that hold the query or all of its words, then those whose names come near it, each group in its order. What is
 * searched is kept with the list: a key in the search over thousands of plugins must not describe them all again.
 */
export const filterPanelItems = <Item>(
  items: readonly Item[],
  query: string,
  describe: (item: Item) => PanelItemDescription,
): readonly Item[] => {
  const words = normalizeText(query).match(/[\p{L}\p{N}]+/gu);
  if (!words) return items;
  // "git hub" also finds "GitHub", and "github" finds "Git-Hub".
  const unspaced = new RegExp([...words.join("")].join("[^\\p{L}\\p{N}]*"), "u");
  const searched = searchedTexts.get(items) ?? items.map((item) => searchedText(describe(item)));
  searchedTexts.set(items, searched);
  const strong: Item[] = [];
  const weak: Item[] = [];
  for (const [index, item] of items.entries()) {
    const { text = "", name = "" } = searched[index] ?? {};
    if (words.every((word) => text.includes(word)) || unspaced.test(text)) strong.push(item);
    else if (fuzzysort.single(query, name)) weak.push(item);
  }
  return [...strong, ...weak];
};

interface SearchedText {
  readonly text: string;
  readonly name: string;
}

const searchedTexts = new WeakMap<readonly unknown[], readonly SearchedText[]>();

const searchedText = ({ title, id, description, text, fields = [] }: PanelItemDescription): SearchedText => {
  const described = [title, id, description, text, ...fields.map(({ value }) => value)];
  return { text: normalizeText(described.filter(Boolean).join(" ")), name: title || id || "" };
};

const normalizeText = (text: string): string => text.normalize("NFKC").toLocaleLowerCase();
