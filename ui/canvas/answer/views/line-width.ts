/** How wide a text is in Latin letters, of which a Chinese one is as wide as two. */
export const lineWidth = (text: string): number => text.replace(/[\u2e80-\uffef]/g, "mm").length;
