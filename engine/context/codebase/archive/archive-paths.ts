import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { createError } from "#engine/shared/failures.ts";

/** The path of an archive's entry, without what may lead out of the archive. */
export const sanitizeZipPath = (name: string): string => {
  if (!name || name.length > 2_048 || /^\/|^[a-z]:|[\\\0]/i.test(name)) throw createError(codebaseFailures.pathUnsafe);
  const segments = name.split("/").filter(Boolean);
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  if (segments.some((segment) => /^\.{1,2}$|[\x00-\x1f\x7f]/.test(segment))) {
    throw createError(codebaseFailures.pathLeadsOut);
  }
  return segments.join("/").normalize("NFC");
};

/** What tools have made or loaded, and what they keep to themselves. */
const skippedDirectoryNames: ReadonlySet<string> = new Set([
  ".cache",
  ".aws",
  ".azure",
  ".git",
  ".gnupg",
  ".gradle",
  ".hg",
  ".idea",
  ".mypy_cache",
  ".next",
  ".nuxt",
  ".output",
  ".pytest_cache",
  ".ssh",
  ".svn",
  ".turbo",
  ".venv",
  ".vercel",
  ".vscode",
  "__pycache__",
  "build",
  "coverage",
  "deriveddata",
  "dist",
  "node_modules",
  "out",
  "pods",
  "target",
  "vendor",
]);

/** Keys and passwords are to reach no model. */
const secretFilePatterns: readonly RegExp[] = [
  /^\.env(?:\..+)?$/i,
  /^\.(?:netrc|npmrc|pypirc)$/i,
  /^(?:credentials|secrets?)(?:\..+)?$/i,
  /^id_(?:rsa|dsa|ecdsa|ed25519)(?:\.pub)?$/i,
  /\.(?:key|p12|pfx|pem)$/i,
];

export const isReadablePath = (path: string): boolean =>
  !path
    .split("/")
    .some(
      (segment) =>
        skippedDirectoryNames.has(segment.toLowerCase()) || secretFilePatterns.some((pattern) => pattern.test(segment)),
    );

/** The folder in which all of the files lie, if there is one: services wrap a repository in a folder of their own. */
export const commonTopFolder = (paths: readonly string[]): string | null => {
  const [, folder] = /^([^/]+)\//.exec(paths[0] ?? "") ?? [];
  return folder !== undefined && paths.every((path) => path.startsWith(`${folder}/`)) ? folder : null;
};
