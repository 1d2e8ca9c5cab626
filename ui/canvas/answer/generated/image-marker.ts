import { isImagePath, stripPathLocation } from "#engine/remote/commands/local-paths.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";

/**
 * What an agent notes in the title of a picture that it made: which pictures went into it, and how. Paths are absolute and
 * stand for pictures.
 */
export interface ImageMarker {
  readonly version: 1;
  /** The picture itself. */
  readonly output: string;
  readonly inputs: readonly string[];
  readonly relationship: (typeof relationships)[number];
}

export const imageMarkerPrefix = "mos-image-v1:";

const relationships = ["revision", "independent", "reference"] as const;
const longestTitle = 120_000;
const longestPath = 4_096;
const mostInputs = 8;

/** Null for an ordinary title, and for a marker that cannot be relied on. */
export const parseImageMarker = (title: unknown): ImageMarker | null => {
  if (typeof title !== "string" || !title.startsWith(imageMarkerPrefix) || title.length > longestTitle) return null;
  try {
    return validateImageMarker(JSON.parse(decodeURIComponent(title.slice(imageMarkerPrefix.length))));
  } catch {
    return null;
  }
};

const validateImageMarker = (value: unknown): ImageMarker | null => {
  if (!isPlainObject(value) || value.version !== 1) return null;
  const { output } = value;
  const relationship = relationships.find((known) => known === value.relationship);
  if (!relationship || !isPicturePath(output) || !Array.isArray(value.inputs) || value.inputs.length > mostInputs) {
    return null;
  }
  if (!value.inputs.every(isPicturePath)) return null;
  const inputs = [...new Set(value.inputs)];
  const fits = { revision: inputs.length === 1, independent: inputs.length === 0, reference: inputs.length > 0 };
  return fits[relationship] && !inputs.includes(output) ? { version: 1, output, inputs, relationship } : null;
};

const isPicturePath = (path: unknown): path is string =>
  typeof path === "string" &&
  path.length <= longestPath &&
  !/[\0\r\n]/.test(path) &&
  /^(?:\/(?!\/)|[a-z]:[/\\]).*\.(?:png|jpe?g|webp|gif|svg)$/i.test(path);

/** The one form of a picture's path, however an answer writes it. Null for anything else. */
export const normalizeImagePath = (path: string): string | null => {
  if (!isImagePath(path)) return null;
  const written = stripPathLocation(path).replace(/^(?:sandbox:|file:\/\/(?:localhost)?)/i, "");
  try {
    return decodeURIComponent(written)
      .replaceAll("\\", "/")
      .replace(/^\/(?=[a-z]:)/i, "")
      .replace(/(^|\/)(?:\.\/)+/g, "$1")
      .replace(/^[A-Z](?=:)/, (drive) => drive.toLowerCase());
  } catch {
    return null;
  }
};
