import { isLocalFilePath } from "#engine/remote/commands/local-paths.ts";
import { uploadedFilesMarker } from "#engine/store/records/uploaded-files-marker.ts";

export interface UploadedFiles {
  /** The message without the block that names them. */
  readonly text: string;
  /** Their paths on the computer, each in the form of a link and once. */
  readonly sources: readonly string[];
}

/** A list that holds anything but whole paths is part of the message. */
export const parseUploadedFiles = (message: string): UploadedFiles => {
  if (!message.includes(uploadedFilesMarker)) return { text: message, sources: [] };
  const kept: string[] = [];
  const sources = new Set<string>();
  const lines = message.split("\n");
  for (let index = 0; index < lines.length; index += 1) {
    const line = lines[index] ?? "";
    const paths = line.trimEnd() === uploadedFilesMarker ? readPaths(lines, index + 1) : [];
    if (paths.length === 0) {
      kept.push(line);
      continue;
    }
    for (const path of paths) sources.add(path.split("/").map(encodeURIComponent).join("/"));
    while (kept.at(-1)?.trim() === "") kept.pop();
    index += paths.length;
  }
  return sources.size > 0 ? { text: kept.join("\n").trimEnd(), sources: [...sources] } : { text: message, sources: [] };
};

/** None when a line that looks like a path is none. */
const readPaths = (lines: readonly string[], start: number): readonly string[] => {
  const paths: string[] = [];
  for (let index = start; lines[index]?.startsWith('"'); index += 1) {
    const path = readPath(lines[index] ?? "");
    if (path === null) return [];
    paths.push(path);
  }
  return paths;
};

const readPath = (line: string): string | null => {
  try {
    const path: unknown = JSON.parse(line);
    const isWhole = typeof path === "string" && /^(?:\/|[a-z]:[/\\])/i.test(path) && isLocalFilePath(path);
    return isWhole ? path.toWellFormed() : null;
  } catch {
    return null;
  }
};
