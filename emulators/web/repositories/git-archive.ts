import { execFile } from "node:child_process";
import { chmod, mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { promisify } from "node:util";

export interface RepositoryFile {
  readonly content: string | Uint8Array;
  readonly executable?: boolean;
}

/** A repository by paths: files, and links by what they lead to. */
export type RepositoryContent = Readonly<Record<string, string | RepositoryFile | { readonly linkTo: string }>>;

const run = promisify(execFile);

/** The zip that Git itself makes of the files, all in the folder `topFolder`. */
export const archiveByGit = async (content: RepositoryContent, topFolder: string): Promise<Uint8Array<ArrayBuffer>> => {
  const folder = await mkdtemp(join(tmpdir(), "mossferry-repository-"));
  const git = (...command: readonly string[]) =>
    run("git", [...options, ...command], { cwd: folder, encoding: "buffer", maxBuffer: 256 * 1_048_576, env });
  try {
    for (const [path, entry] of Object.entries(content)) await write(join(folder, path), entry);
    await git("init", "--quiet");
    await git("add", "--all", "--force");
    await git("commit", "--quiet", "--message", "Sample");
    const { stdout } = await git("archive", "--format=zip", `--prefix=${topFolder}/`, "HEAD");
    return new Uint8Array(stdout);
  } finally {
    await rm(folder, { recursive: true });
  }
};

const options = [
  "-c",
  "user.name=Sample",
  "-c",
  "user.email=sample@mossferry.test",
  "-c",
  "core.autocrlf=false",
  // Git would tidy up in the background, in a folder that is about to go.
  "-c",
  "gc.auto=0",
  "-c",
  "maintenance.auto=false",
];

/** Whatever the person at this machine has set up for Git stays out of it. */
const env = { PATH: process.env.PATH, GIT_CONFIG_GLOBAL: "/dev/null", GIT_CONFIG_NOSYSTEM: "1" };

const write = async (path: string, entry: RepositoryContent[string]): Promise<void> => {
  await mkdir(dirname(path), { recursive: true });
  if (typeof entry === "string") return await writeFile(path, entry);
  if ("linkTo" in entry) return await symlink(entry.linkTo, path);
  await writeFile(path, entry.content);
  if (entry.executable) await chmod(path, 0o755);
};
