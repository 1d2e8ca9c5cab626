// One fixed language for all devices, since synced lists are compared in this order.
const collator = new Intl.Collator("en");
const numberedCollator = new Intl.Collator("en", { numeric: true });

export const compareCodeUnits = (first: string, second: string): number =>
  first < second ? -1 : first > second ? 1 : 0;

/** The order for readers. Texts that read alike but differ still have an order of their own. */
export const compareText = (first: string, second: string): number =>
  collator.compare(first, second) || compareCodeUnits(first, second);

/** Like `compareText`, with runs of digits as numbers: "v9" before "v10". */
export const compareNumberedText = (first: string, second: string): number =>
  numberedCollator.compare(first, second) || compareCodeUnits(first, second);
