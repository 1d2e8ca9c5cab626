import fuzzysort from "fuzzysort";

/** What a search looks at of an item. */
export interface PanelItemDescription {
  readonly title?: string | undefined;
  readonly id?: string | undefined;
  readonly description?: string | undefined;
  readonly text?: string | undefined;
  readonly fields?: readonly { readonly value?: string | undefined }[] | undefined;
}

/** The items that hold the query or all of its words, then those that come near it, each group in its order. */
export const filterPanelItems = <Item>(
  items: readonly Item[],
  query: string,
  describe: (item: Item) => PanelItemDescription,
): readonly Item[] => {
  const wanted = normalizeText(query);
  if (!wanted) return items;
  const words = wanted.split(" ");
  const unspaced = words.join("");
  const strong: Item[] = [];
  const weak: Item[] = [];
  for (const item of items) {
    const { title, id, description, text, fields = [] } = describe(item);
    const described = [title, id, description, text, ...fields.map(({ value }) => value)].filter(Boolean).join(" ");
    const searched = normalizeText(described);
    if (searched.replaceAll(" ", "").includes(unspaced) || words.every((word) => searched.includes(word))) {
      strong.push(item);
    } else if (fuzzysort.single(query, described)) {
      weak.push(item);
    }
  }
  return [...strong, ...weak];
};

/** Letters and digits of any script in one form and case, with one blank for all that stands between them. */
const normalizeText = (text: string): string =>
  text
    .normalize("NFKC")
    .toLocaleLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim();
