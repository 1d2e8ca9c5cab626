import { access, cp, mkdir, readdir, readFile, realpath, writeFile } from "node:fs/promises";
import { basename, dirname, join, posix, resolve, sep } from "node:path";
import { fileURLToPath } from "node:url";

/** The path under which the phone knows the home folder. Where it really lies differs from machine to machine. */
export const homePath = "/home/emulated";
export const projectPath = `${homePath}/tide-table`;

/** What a new home folder holds. */
const demoPlace = fileURLToPath(new URL("./demo", import.meta.url));

export interface FolderEntry {
  readonly name: string;
  readonly isFolder: boolean;
}

/** The files of the emulated computer. Nothing leads out of this one folder, neither ".." nor a link. */
export class HomeFolder {
  /** Where it really lies, free of links. */
  readonly place: string;

  static async open(place: string): Promise<HomeFolder> {
    const isNew = await access(place).then(
      () => false,
      () => true,
    );
    if (isNew) await cp(demoPlace, place, { recursive: true });
    return new HomeFolder(await realpath(place));
  }

  /** As every home folder was when it was new. */
  static untouched(): Promise<HomeFolder> {
    return HomeFolder.open(demoPlace);
  }

  private constructor(place: string) {
    this.place = place;
  }

  /** Relative paths start in the directory. */
  async read(path: string, directory?: string): Promise<Buffer<ArrayBuffer>> {
    return await readFile(await this.#inside(this.#placeOf(path, directory)));
  }

  /** By name, without links. */
  async list(path: string): Promise<readonly FolderEntry[]> {
    const entries = await readdir(await this.#inside(this.#placeOf(path)), { withFileTypes: true });
    return entries
      .filter((entry) => entry.isFile() || entry.isDirectory())
      .map((entry) => ({ name: entry.name, isFolder: entry.isDirectory() }))
      .toSorted((one, other) => compareNames(one.name, other.name));
  }

  /** All files and folders below a folder, by their paths from there. What begins with a dot is left out. */
  async listAll(path: string): Promise<readonly FolderEntry[]> {
    const entries = (await this.list(path)).filter(({ name }) => !name.startsWith("."));
    const below = entries.map(async (entry) => {
      const inner = entry.isFolder ? await this.listAll(posix.join(path, entry.name)) : [];
      return [entry, ...inner.map((found) => ({ ...found, name: `${entry.name}/${found.name}` }))];
    });
    return (await Promise.all(below)).flat();
  }

  /** Replaces the file, or makes it together with its folders. */
  async write(path: string, content: string | Uint8Array, directory?: string): Promise<void> {
    const place = this.#placeOf(path, directory);
    await this.#makeFolder(dirname(place));
    const known = await this.#inside(place).catch(ignoreMissing);
    // Made anew, so that a link that leads to nothing yet is no way out either.
    await writeFile(known ?? join(await this.#inside(dirname(place)), basename(place)), content, {
      flag: known ? "w" : "wx",
    });
  }

  async #makeFolder(place: string): Promise<void> {
    if (await this.#inside(place).catch(ignoreMissing)) return;
    await this.#makeFolder(dirname(place));
    await mkdir(join(await this.#inside(dirname(place)), basename(place)));
  }

  #placeOf(path: string, directory = homePath): string {
    return resolve(this.place, posix.relative(homePath, posix.resolve(homePath, directory, path)));
  }

  /** The place behind all links. */
  async #inside(place: string): Promise<string> {
    const requireWithin = (found: string): string => {
      if (found === this.place || found.startsWith(this.place + sep)) return found;
      throw new Error("This path leads out of the computer's home folder");
    };
    return requireWithin(await realpath(requireWithin(place)));
  }
}

const compareNames = (one: string, other: string): number => (one < other ? -1 : 1);

const ignoreMissing = (error: NodeJS.ErrnoException): undefined => {
  if (error.code !== "ENOENT") throw error;
};
