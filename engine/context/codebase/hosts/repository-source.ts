/*
 * Turns a typed address into the addresses at which a service gives a repository's metadata and
 * archive, and reads what the service answers. parseRepositoryUrl finds the row of the services
 * table for the host, cleans the path and fills in that row's address patterns. Control then goes
 * back to the caller, as nothing here sends a request. The metadata answer goes through
 * readRepositoryMetadata, whose branch is what archiveUrl takes. hostHttpError covers answers that
 * carry an error status instead.
 */
import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { repositoryHosts } from "#engine/shared/build-settings.ts";
import { createError } from "#engine/shared/failures.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";

/** A public repository, and how its service is asked for it. */
export interface RepositorySource {
  /** The one address by which it is known, however it was typed. */
  readonly source: string;
  readonly host: string;
  /**
   * Decoded segments joined by slashes, while source and the request addresses hold the encoded
   * form.
   */
  readonly path: string;
  readonly name: string;
  readonly metadataUrl: string;
  /**
   * Takes the branch as the service names it and encodes it itself, so an already encoded branch
   * would be encoded twice.
   */
  readonly archiveUrl: (branch: string) => string;
  readonly archiveMode?: RequestMode;
  /** Where a response may come from in the end. */
  readonly redirectHosts: ReadonlySet<string>;
}

export interface RepositoryMetadata {
  readonly branch: string;
  readonly revision: string;
}

interface Service {
  readonly host: string;
  /**
   * These only widen redirectHosts. A typed address is matched against host alone.
   */
  readonly otherHosts?: readonly string[];
  /**
   * The upper limit of path segments. The lower one is two for every service.
   */
  readonly mostSegments: number;
  /** Takes the encoded path. */
  readonly metadataUrl: (path: string) => string;
  /**
   * Both parts arrive encoded and are inserted as they are.
   */
  readonly archiveUrl: (path: string, branch: string) => string;
  readonly archiveMode?: RequestMode;
}

const { github, gitlab, bitbucket, gitee, codeberg } = repositoryHosts;

/**
 * The project is a single parameter in this API, so its slashes are encoded too:
 * "group/sub/project" becomes "group%2Fsub%2Fproject".
 */
const gitlabProject = (path: string): string => `https://${gitlab.web}/api/v4/projects/${path.replaceAll("/", "%2F")}`;

const services: readonly Service[] = [
  {
    host: github.web,
    otherHosts: [github.api, github.archives],
    mostSegments: 2,
    metadataUrl: (path) => `https://${github.api}/repos/${path}`,
    archiveUrl: (path, branch) => `https://${github.api}/repos/${path}/zipball/${branch}`,
  },
  {
    host: gitlab.web,
    mostSegments: 20,
    metadataUrl: gitlabProject,
    archiveUrl: (path, branch) => `${gitlabProject(path)}/repository/archive.zip?include_lfs_blobs=false&sha=${branch}`,
    // It refuses what a page of another site asks for. The phone's own HTTP is asked at the page's own address.
    archiveMode: "same-origin",
  },
  {
    host: bitbucket.web,
    otherHosts: [bitbucket.api],
    mostSegments: 2,
    metadataUrl: (path) => `https://${bitbucket.api}/2.0/repositories/${path}`,
    archiveUrl: (path, branch) => `https://${bitbucket.web}/${path}/get/${branch}.zip`,
  },
  {
    host: gitee.web,
    mostSegments: 2,
    metadataUrl: (path) => `https://${gitee.web}/api/v5/repos/${path}`,
    archiveUrl: (path, branch) => `https://${gitee.web}/${path}/repository/archive/${branch}.zip`,
  },
  {
    host: codeberg.web,
    mostSegments: 2,
    metadataUrl: (path) => `https://${codeberg.web}/api/v1/repos/${path}`,
    archiveUrl: (path, branch) => `https://${codeberg.web}/api/v1/repos/${path}/archive/${branch}.zip`,
  },
];

/** Reads what the user typed. */
export const parseRepositoryUrl = (address: unknown): RepositorySource => {
  if (typeof address !== "string" || !address.trim()) throw createError(codebaseFailures.addressMissing);
  // Measured before trimming, so surrounding blanks count towards the limit.
  if (address.length > 2_048) throw createError(codebaseFailures.addressTooLong);
  const url = parseUrl(address.trim());
  if (!url) throw createError(codebaseFailures.addressInvalid);
  if (url.protocol !== "https:") throw createError(codebaseFailures.notHttps);
  if (url.username || url.password) throw createError(codebaseFailures.addressWithLogin);
  // The URL parser drops the default port, so ":443" passes here while ":8443" is refused.
  if (url.port || url.search || url.hash) throw createError(codebaseFailures.addressWithExtras);
  // The parser has already put the host in lower case. The match is exact, so a subdomain such as
  // gist.github.com finds no service.
  const service = services.find(({ host }) => host === url.hostname);
  if (!service) throw createError(codebaseFailures.otherHost);
  const segments = parseRepositoryPath(url);
  if (segments.length < 2 || segments.length > service.mostSegments) {
    // The wording follows what the service allows, not how many segments were typed.
    throw createError(service.mostSegments > 2 ? codebaseFailures.noProjectPage : codebaseFailures.noRepositoryPage);
  }
  const { host, otherHosts = [], archiveMode } = service;
  // Encoding the decoded segments afresh gives one spelling, whether the user typed the characters
  // themselves or their percent codes.
  const path = segments.map(encodeURIComponent).join("/");
  return {
    source: `https://${host}/${path}`,
    host,
    path: segments.join("/"),
    name: workspaceNameFromRepo(segments.at(-1) ?? ""),
    metadataUrl: service.metadataUrl(path),
    archiveUrl: (branch) => service.archiveUrl(path, encodeURIComponent(branch)),
    ...(archiveMode && { archiveMode }),
    redirectHosts: new Set([host, ...otherHosts]),
  };
};

const parseRepositoryPath = ({ pathname }: URL): readonly string[] => {
  // Splitting comes before decoding, so an encoded slash stays inside its segment, where the check
  // below finds it. Dropping empty pieces forgives leading, closing and doubled slashes.
  const segments = pathname.split("/").filter(Boolean).map(decodeSegment);
  if (!segments.every(isSafeSegment)) throw createError(codebaseFailures.pathInvalid);
  // Only the last segment loses the ending: "a.git/b.git" becomes "a.git" and "b".
  const named = segments.map((segment, index) =>
    index === segments.length - 1 ? segment.replace(/\.git$/i, "") : segment,
  );
  // A second check is needed because removing the ending can leave nothing, or only dots: "..git"
  // turns into ".".
  if (!named.every(isSafeSegment)) throw createError(codebaseFailures.nameMissing);
  return named;
};

const decodeSegment = (segment: string): string => {
  try {
    // NFC joins a letter and its separate accent into one character where it can, so both
    // spellings lead to the same source.
    return decodeURIComponent(segment).normalize("NFC");
  } catch {
    throw createError(codebaseFailures.pathEncodingInvalid);
  }
};

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const isSafeSegment = (segment: string): boolean => !/^\.{0,2}$|[/\\\x00-\x1f\x7f]/.test(segment);

/**
 * Each run of other characters becomes one dash, and dashes at the ends go before the cut to 80.
 * The fallback applies to the result of the whole chain, so the name is never empty.
 */
export const workspaceNameFromRepo = (segment: string): string =>
  segment
    .replace(/\.git$/i, "")
    .replace(/[^\p{L}\p{N}._-]+/gu, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, 80) || "codebase";

/** Reads what the service answers about the repository. */
export const readRepositoryMetadata = ({ host }: RepositorySource, answer: unknown): RepositoryMetadata => {
  // An answer that is no plain object is read as an empty one, and so ends as a missing branch
  // instead of a type error.
  const { default_branch, mainbranch }: Readonly<Record<string, unknown>> = isPlainObject(answer) ? answer : {};
  const defaultBranch = nonBlank(default_branch);
  const mainBranch = isPlainObject(mainbranch) ? nonBlank(mainbranch.name) : undefined;
  // Bitbucket nests the name in mainbranch, where the other services give default_branch.
  const branch = host === bitbucket.web ? mainBranch : defaultBranch;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  if (!branch || branch.length > 500 || /[\x00-\x1f\x7f]/.test(branch)) throw createError(codebaseFailures.noBranch);
  return { branch, revision: defaultBranch ?? mainBranch ?? branch };
};

const nonBlank = (value: unknown): string | undefined => (typeof value === "string" && value.trim()) || undefined;

/**
 * 403 and 429 share one refusal, except that Gitee has its own text. Any status without a case of
 * its own is passed on to the message.
 */
export const hostHttpError = ({ status }: Pick<Response, "status">, { host }: RepositorySource): Error => {
  if (status === 404) return createError(codebaseFailures.notFound);
  if (status === 401) return createError(codebaseFailures.isPrivate);
  if (status !== 403 && status !== 429) return createError(codebaseFailures.httpError, { status });
  return createError(host === gitee.web ? codebaseFailures.giteeRefused : codebaseFailures.refused);
};
