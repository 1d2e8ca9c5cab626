/** As `ref`: a part that an answer adds below a long list would go unnoticed. */
export const revealPart = (part: HTMLElement | null): void => part?.scrollIntoView({ block: "nearest" });
