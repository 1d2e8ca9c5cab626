/** The cards in their order, but each after its parent. Cards that name each other as parents come once each. */
export const parentsFirst = <Card>(
  cards: readonly Card[],
  idOf: (card: Card) => string,
  parentIdOf: (card: Card) => string,
): readonly Card[] => {
  const waiting = new Map(cards.map((card) => [idOf(card), card]));
  const ordered: Card[] = [];
  for (const first of waiting.values()) {
    const path: Card[] = [];
    for (let card: Card | undefined = first; card; card = waiting.get(parentIdOf(card))) {
      waiting.delete(idOf(card));
      path.push(card);
    }
    for (const card of path.reverse()) ordered.push(card);
  }
  return ordered;
};
