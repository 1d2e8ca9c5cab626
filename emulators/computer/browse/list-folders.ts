import { posix } from "node:path";
import { type HomeFolder, homePath } from "../home/home-folder.ts";

const pageSize = 50;

/** The folders in a folder. Without a path, those of the home folder, which is also the highest. */
export const listFolders = async (home: HomeFolder, directory: string, offset = 0) => {
  const path = posix.resolve(homePath, directory);
  const names = (await home.list(path)).filter(({ isFolder }) => isFolder).map(({ name }) => name);
  const end = offset + pageSize;
  return {
    path,
    parent: path === homePath ? null : posix.dirname(path),
    directories: names.slice(offset, end),
    nextOffset: end < names.length ? end : null,
  };
};
