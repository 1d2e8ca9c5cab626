import { mkdir, readdir, readFile, realpath, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join, posix, resolve, sep } from "node:path";

/** The path under which the phone knows the home folder. The real folder has another one on each machine. */
export const homePath = "/home/emulated";

/**
 * The files of the emulated computer: one folder, of which nothing leads out, neither ".." nor a link. Relative paths
 * start in the directory that is given with them.
 */
export class HomeFolder {
  /** Where it really lies, free of links. */
  readonly place: string;

  static async open(folder: string): Promise<HomeFolder> {
    await mkdir(folder, { recursive: true });
    return new HomeFolder(await realpath(folder));
  }

  private constructor(place: string) {
    this.place = place;
  }

  async read(path: string, directory?: string): Promise<Buffer<ArrayBuffer>> {
    return await readFile(await this.#find(path, directory));
  }

  async size(path: string, directory?: string): Promise<number> {
    return (await stat(await this.#find(path, directory))).size;
  }

  /** The files and folders in a folder, by name. Links are left out. */
  async list(path: string): Promise<readonly { readonly name: string; readonly isFolder: boolean }[]> {
    const entries = await readdir(await this.#find(path), { withFileTypes: true });
    return entries
      .filter((entry) => entry.isFile() || entry.isDirectory())
      .map((entry) => ({ name: entry.name, isFolder: entry.isDirectory() }))
      .toSorted((one, other) => one.name.localeCompare(other.name));
  }

  /** Replaces the file, or makes it in a folder that exists. */
  async write(path: string, content: string | Uint8Array, directory?: string): Promise<void> {
    const known = await this.#find(path, directory).catch(ignoreMissing);
    if (known) return await writeFile(known, content);
    const place = this.#placeOf(path, directory);
    // Made anew, so that a link that leads to nothing yet is no way out either.
    await writeFile(join(await this.#inside(dirname(place)), basename(place)), content, { flag: "wx" });
  }

  /** Makes a folder in one that exists. */
  async makeFolder(path: string): Promise<void> {
    const place = this.#placeOf(path);
    await mkdir(join(await this.#inside(dirname(place)), basename(place)));
  }

  #find(path: string, directory?: string): Promise<string> {
    return this.#inside(this.#placeOf(path, directory));
  }

  #placeOf(path: string, directory = homePath): string {
    return resolve(this.place, posix.relative(homePath, posix.resolve(homePath, directory, path)));
  }

  /** The place behind all links. */
  async #inside(place: string): Promise<string> {
    const isWithin = (real: string): boolean => real === this.place || real.startsWith(this.place + sep);
    if (!isWithin(place) || !isWithin(await realpath(place)))
      throw new Error("Outside the home folder of this computer");
    return await realpath(place);
  }
}

const ignoreMissing = (error: NodeJS.ErrnoException): undefined => {
  if (error.code !== "ENOENT") throw error;
};
