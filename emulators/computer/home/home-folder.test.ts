/*
 * Checks that HomeFolder keeps reading, writing and listing within its folder. Each test gets a
 * fresh temporary folder with the home inside it and files beside it, so that a way out would have
 * something to find. Afterwards the whole temporary folder is removed.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { HomeFolder, homePath } from "./home-folder.ts";

let outside: string;
let home: HomeFolder;

beforeEach(async () => {
  outside = await mkdtemp(join(tmpdir(), "mossferry-home-"));
  home = await HomeFolder.open(join(outside, "home"));
  await writeFile(join(outside, "secret.txt"), "not yours");
  // Begins with the same letters as the home folder, so a check that compares prefixes without the
  // separator would let it pass.
  await mkdir(join(outside, "home-next-door"));
  await writeFile(join(outside, "home-next-door", "secret.txt"), "not yours");
});

afterEach(() => rm(outside, { recursive: true }));

test("no path and no link leads out of the home folder", async () => {
  await symlink(outside, join(home.place, "link"));
  await symlink(join(outside, "secret.txt"), join(home.place, "linked.txt"));
  await symlink(join(outside, "new.txt"), join(home.place, "dangling.txt"));

  const paths = [
    "../secret.txt",
    "/etc/hostname",
    join(outside, "secret.txt"),
    "../home-next-door/secret.txt",
    "tide-table/../../secret.txt",
    `${homePath}/../secret.txt`,
    `${homePath}-next-door/secret.txt`,
    "link/secret.txt",
    "linked.txt",
    "link/home/../secret.txt",
  ];
  for (const path of paths) {
    await expect(home.read(path), path).rejects.toThrow();
    await expect(home.write(path, "mine"), path).rejects.toThrow();
  }
  // Nothing exists at these places, so a failed read would prove little. Only writing could show a
  // way out, by making the file.
  for (const path of ["dangling.txt", "link/new.txt", "link/new/new.txt", "../new.txt"]) {
    await expect(home.write(path, "mine"), path).rejects.toThrow();
  }
  for (const path of ["..", "/", "link"]) await expect(home.list(path), path).rejects.toThrow();

  // A write could throw and still have left something behind, so the surroundings are compared
  // too.
  expect(await readdir(outside)).toEqual(["home", "home-next-door", "secret.txt"]);
  expect(String(await readFile(join(outside, "secret.txt")))).toBe("not yours");
  expect((await home.list(homePath)).map(({ name }) => name)).toEqual(["recipes", "tide-table"]);
});
