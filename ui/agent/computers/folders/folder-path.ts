/** A folder on the way from the root to the one that is shown. */
export interface Breadcrumb {
  readonly name: string;
  readonly path: string;
}

/** A drive, a network share, or a plain root. */
const rootPattern = /^(?:[a-z]:[\\/]|[\\/]{2}[^\\/]+[\\/][^\\/]+[\\/]?|[\\/])/i;

export const splitPathBreadcrumbs = (path: string): readonly Breadcrumb[] => {
  const { separator, anySeparator } = pathStyle(path);
  const [root = ""] = rootPattern.exec(path) ?? [];
  const crumbs: Breadcrumb[] = root ? [{ name: root, path: root }] : [];
  let above = withoutTrailingSeparator(root);
  for (const name of path.slice(root.length).split(anySeparator).filter(Boolean)) {
    above = `${above}${separator}${name}`;
    crumbs.push({ name, path: above });
  }
  return crumbs;
};

export const pathInFolder = (folder: string, name: string): string =>
  `${withoutTrailingSeparator(folder)}${pathStyle(folder).separator}${name}`;

/** Windows takes both separators. Elsewhere a backslash is a character like any other, so the root decides. */
const pathStyle = (path: string) => ({
  separator: /[\\/]/.exec(path)?.[0] ?? "/",
  anySeparator: /^\/(?!\/)/.test(path) ? /\// : /[\\/]/,
});

const withoutTrailingSeparator = (path: string): string =>
  pathStyle(path).anySeparator.test(path.slice(-1)) ? path.slice(0, -1) : path;
