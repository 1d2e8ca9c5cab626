/*
 * Checks how a path is split into crumbs and how a folder name is joined to one, for Unix and
 * Windows forms.
 */
import { expect, test } from "vitest";
import { pathInFolder, splitPathBreadcrumbs } from "./folder-path.ts";

// `me/work` has no root, so no root crumb comes first, yet its crumbs still begin with the
// separator.
test.each<[path: string, ...crumbs: [name: string, path: string][]]>([
  ["/", ["/", "/"]],
  ["/home/me", ["/", "/"], ["home", "/home"], ["me", "/home/me"]],
  ["/home/a\\b", ["/", "/"], ["home", "/home"], ["a\\b", "/home/a\\b"]],
  ["C:\\Users\\me", ["C:\\", "C:\\"], ["Users", "C:\\Users"], ["me", "C:\\Users\\me"]],
  ["d:/work/", ["d:/", "d:/"], ["work", "d:/work"]],
  ["\\\\server\\share\\dir", ["\\\\server\\share\\", "\\\\server\\share\\"], ["dir", "\\\\server\\share\\dir"]],
  ["me/work", ["me", "/me"], ["work", "/me/work"]],
])("the way to %s", (path, ...crumbs) => {
  expect(splitPathBreadcrumbs(path).map((crumb) => [crumb.name, crumb.path])).toEqual(crumbs);
});

// After a leading `/` a final backslash belongs to the name and stays.
test.each([
  ["/", "/work"],
  ["/home/a\\b", "/home/a\\b/work"],
  ["/home/a\\", "/home/a\\/work"],
  ["C:\\", "C:\\work"],
  ["C:\\Users", "C:\\Users\\work"],
  ["d:/", "d:/work"],
])("a folder in %s", (folder, path) => {
  expect(pathInFolder(folder, "work")).toBe(path);
});
