/** Readers for outside JSON, whose fields may be missing or of any type. */
export type Fields = Readonly<Record<string, unknown>>;

const isFields = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value);

export const fieldsOf = (value: unknown): Fields => (isFields(value) ? value : {});

export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

export const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

export const numberOf = (value: unknown): number | null => (typeof value === "number" ? value : null);

/** The value of a JSON text; undefined when it is none. */
export const parseJson = (text: string): unknown => {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
};

export const parseFields = (text: unknown): Fields => fieldsOf(parseJson(textOf(text)));

/** The words of a message, which is a text or a list of parts. */
export const textIn = (content: unknown): string =>
  typeof content === "string"
    ? content
    : listOf(content)
        .flatMap((part) => textOf(fieldsOf(part).text) || [])
        .join("\n");

/** The bytes of Base64, with or without "data:…;base64," before it. */
export const bytesOf = (base64: unknown): Uint8Array =>
  Buffer.from(textOf(base64).replace(/^data:[^,]*,/, ""), "base64");
