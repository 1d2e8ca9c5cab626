/*
 * Draws the filter field and the changed files as a navigation area. It holds no state of its own:
 * typing and clicking only call back to the owner, which then passes in the new filter, the
 * narrowed list and the current file.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { SearchField } from "#ui/shared/panel/search-field.tsx";
import type { DiffFile } from "./diff-data.ts";

interface DiffFileListProps {
  /**
   * Already narrowed by the filter. Paths serve as keys, so each may occur only once.
   */
  readonly files: readonly DiffFile[];
  /**
   * Undefined when no file matches, and then no row is marked as current.
   */
  readonly current: DiffFile | undefined;
  readonly filter: string;
  readonly onFilter: (filter: string) => void;
  readonly onSelect: (path: string) => void;
}

export const DiffFileList = ({ files, current, filter, onFilter, onSelect }: DiffFileListProps) => {
  const { t } = useLanguage();
  // Built on each render so that the labels follow the language. A status without an entry is
  // shown as it was sent: "X" stays "X".
  const statusLabels: Readonly<Record<string, string>> = {
    A: t("新增", "Added"),
    "?": t("新文件", "New file"),
    D: t("删除", "Deleted"),
    M: t("修改", "Modified"),
    R: t("重命名", "Renamed"),
    C: t("复制", "Copied"),
    T: t("类型变化", "Type changed"),
  };
  return (
    <nav className="diff-files" aria-label={t("改动文件", "Changed files")}>
      <SearchField
        aria-label={t("筛选文件", "Filter files")}
        placeholder={t("搜索文件名…", "Search files…")}
        value={filter}
        onChange={({ target }) => onFilter(target.value)}
      />
      <ul>
        {files.map(({ path, status, binary, additions, deletions }) => (
          <li key={path}>
            <button
              type="button"
              className="pick-row"
              title={path}
              aria-current={path === current?.path}
              onClick={() => onSelect(path)}
            >
              <b>{path}</b>
              <small className="diff-status">{statusLabels[status] ?? status}</small>
              <small className="diff-counts">
                {binary ? (
                  t("二进制", "Binary")
                ) : (
                  <>
                    <span className="diff-added">+{additions}</span> <span className="diff-removed">−{deletions}</span>
                  </>
                )}
              </small>
            </button>
          </li>
        ))}
      </ul>
    </nav>
  );
};
