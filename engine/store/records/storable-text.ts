/**
 * The text as every database can hold it. PostgreSQL refuses a NUL and half a character, with the whole upload; phones end
 * a text at a NUL.
 */
export const storableText = (text: string): string => text.toWellFormed().replaceAll("\0", "\ufffd");

/** The record or row itself when all its texts are storable, which is nearly always. */
export const withStorableTexts = <Row extends object>(row: Row): Row => {
  const mended = Object.entries(row).flatMap(([field, value]: [string, unknown]) => {
    const text = typeof value === "string" ? storableText(value) : value;
    return text === value ? [] : [[field, text]];
  });
  return mended.length === 0 ? row : { ...row, ...Object.fromEntries(mended) };
};
