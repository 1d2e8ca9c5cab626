/*
 * Plays the hosts of five code services, each with the same sample repository behind its own
 * addresses, redirects and refusals. A request goes by its host to one function, which answers it
 * or returns undefined for what it does not know. A client typically asks for the default branch
 * first and then for the zip of that branch. The zips are packed by Git on first demand and kept
 * by the name of their top folder.
 */
import type { EmulatedHost } from "#emulators/network/emulated-host.ts";
import { repositoryHosts } from "#engine/shared/build-settings.ts";
import { archiveByGit } from "./git-archive.ts";
import { sampleRepository } from "./sample-repository.ts";

/** The one repository that each service has; on GitLab it lies in a subgroup, too. */
const owner = "tidewater";
const name = "ferry-times";
const branch = "main";
/**
 * It shows up in the top folders of some archives, such as "ferry-times-main-5f0c2d7" from GitLab;
 * those of Gitee and Codeberg go without it.
 */
const commit = "5f0c2d7";
/** GitHub knows it by this name, too, as repositories that were renamed are. */
const formerName = "ferry-clock";

const { github, gitlab, bitbucket, gitee, codeberg } = repositoryHosts;

/** Five services with a public repository each, and their ways of handing it over. For tests alone. */
export const createRepositoryHost = (): EmulatedHost => ({
  name: "repositories",
  origins: Object.values(repositoryHosts)
    .flatMap((hosts) => Object.values(hosts))
    .map((host) => `https://${host}`),
  handle: async (request) => {
    const { host, pathname, searchParams } = new URL(request.url);
    // A host without an entry in the table and a path that its service does not know both end in
    // the same 404.
    return (
      (await services[host]?.({ path: pathname, parameters: searchParams, headers: request.headers })) ?? notFound()
    );
  },
});

interface Asked {
  /** Still encoded. */
  readonly path: string;
  readonly parameters: URLSearchParams;
  readonly headers: Headers;
}

const notFound = (): Response => Response.json({ message: "Not Found" }, { status: 404 });

const askGitHub = ({ path, headers }: Asked): Response | undefined => {
  // A missing accept header counts as one that takes anything. A header that names neither JSON
  // nor the full wildcard is refused before the path is looked at.
  if (!/json|\*\/\*/.test(headers.get("accept") ?? "*/*")) return new Response(null, { status: 415 });
  // The old name leads to the address by number, which the next branch answers with the present
  // name.
  if (path === `/repos/${owner}/${formerName}`) return redirect(`https://${github.api}/repositories/41`, 301);
  if ([`/repos/${owner}/${name}`, "/repositories/41"].includes(path)) {
    // The size, in KiB, is that of the whole history on the service's disks, not that of what is downloaded.
    return Response.json({ id: 41, name, private: false, default_branch: branch, size: 415_000 });
  }
  // Here both names work without a detour: the redirect goes to the archive host under the present
  // name.
  const repository = `/repos/${owner}/(?:${name}|${formerName})`;
  if (!new RegExp(`^${repository}/zipball/${branch}$`).test(path)) return undefined;
  return redirect(`https://${github.archives}/${owner}/${name}/legacy.zip/refs/heads/${branch}`);
};

const askGitHubArchives = async ({ path }: Asked): Promise<Response | undefined> =>
  path === `/${owner}/${name}/legacy.zip/refs/heads/${branch}`
    ? sendArchive(`${owner}-${name}-${commit}`, { tellsLength: false })
    : undefined;

const askGitLab = async ({ path, parameters, headers }: Asked): Promise<Response | undefined> => {
  // The project has to be a single segment, with its slashes encoded: "tidewater%2Fferry-times" is
  // found, while with a plain slash the project would read as "tidewater" and be unknown.
  const [, project, rest] = /^\/api\/v4\/projects\/([^/]+)(\/.*)?$/.exec(path) ?? [];
  if (![`${owner}%2F${name}`, `${owner}%2Ftools%2F${name}`].includes(project ?? "")) return undefined;
  if (!rest) return Response.json({ id: 42, path: name, default_branch: branch });
  if (rest !== "/repository/archive.zip" || parameters.get("sha") !== branch) return undefined;
  // No other site is to show its files as its own.
  const isHotlink = ["cors", "no-cors"].includes(headers.get("sec-fetch-mode") ?? "");
  return isHotlink ? new Response(null, { status: 406 }) : sendArchive(`${name}-${branch}-${commit}`);
};

const askBitbucketApi = ({ path }: Asked): Response | undefined =>
  path === `/2.0/repositories/${owner}/${name}`
    ? Response.json({ type: "repository", mainbranch: { type: "branch", name: branch }, size: 12_288 })
    : undefined;

const askBitbucket = async ({ path }: Asked): Promise<Response | undefined> =>
  path === `/${owner}/${name}/get/${branch}.zip` ? sendArchive(`${owner}-${name}-${commit}`) : undefined;

const askGitee = async ({ path, parameters, headers }: Asked): Promise<Response | undefined> => {
  // This and the sign-in page come before the look at the user agent. If the page came after it, a
  // browser would be redirected to the sign-in address again and again.
  if (path === `/api/v5/repos/${owner}/${name}`) return Response.json({ id: 43, path: name, default_branch: branch });
  if (path === "/login")
    return new Response("<!DOCTYPE html><title>登录</title>", { headers: { "content-type": "text/html" } });
  // Whoever looks like a browser, and not like a program that downloads, is to sign in first.
  if (/Mozilla/.test(headers.get("user-agent") ?? "")) return redirect(`https://${gitee.web}/login`);
  const repository = `/${owner}/${name}/repository`;
  if (path === `${repository}/archive/${branch}.zip`) {
    return redirect(`https://${gitee.web}${repository}/blazearchive/${branch}.zip?Expires=1&Signature=sample`);
  }
  // The address that the redirect above gives out. Without a Signature parameter it is a 404; its
  // value is not compared.
  const isSigned = path === `${repository}/blazearchive/${branch}.zip` && parameters.has("Signature");
  return isSigned ? sendArchive(`${name}-${branch}`) : undefined;
};

const askCodeberg = async ({ path }: Asked): Promise<Response | undefined> => {
  const repository = `/api/v1/repos/${owner}/${name}`;
  if (path === repository) return Response.json({ id: 44, name, default_branch: branch, size: 12 });
  return path === `${repository}/archive/${branch}.zip` ? sendArchive(name) : undefined;
};

/**
 * The table is built at load, so the functions it names have to be defined above it.
 */
const services: Readonly<Record<string, (asked: Asked) => Response | undefined | Promise<Response | undefined>>> = {
  [github.api]: askGitHub,
  [github.archives]: askGitHubArchives,
  [gitlab.web]: askGitLab,
  [bitbucket.api]: askBitbucketApi,
  [bitbucket.web]: askBitbucket,
  [gitee.web]: askGitee,
  [codeberg.web]: askCodeberg,
};

const redirect = (location: string, status = 302): Response => new Response(null, { status, headers: { location } });

const sendArchive = async (topFolder: string, { tellsLength = true } = {}): Promise<Response> => {
  // The promise is stored before the zip is ready, so requests that come at the same time share
  // one run of Git. GitHub and Bitbucket use the same top folder, "tidewater-ferry-times-5f0c2d7",
  // and so share one zip as well.
  const packing = packed.get(topFolder) ?? archiveByGit(sampleRepository, topFolder);
  packed.set(topFolder, packing);
  const zip = await packing;
  return new Response(zip, {
    headers: { "content-type": "application/zip", ...(tellsLength && { "content-length": String(zip.length) }) },
  });
};

const packed = new Map<string, ReturnType<typeof archiveByGit>>();
