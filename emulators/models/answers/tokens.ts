const charactersPerToken = 4;

export const tokenCount = (text: string): number => Math.ceil(text.length / charactersPerToken);

/** As much of a text as the allowance has room for. */
export const clipToTokens = (text: string, most: number | null): string =>
  most === null ? text : text.slice(0, most * charactersPerToken);
