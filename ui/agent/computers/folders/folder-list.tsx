/*
 * Draws one listing of a computer's folders as buttons, with the messages and the pager that fit
 * its state. It keeps no state and requests nothing itself. A click hands `onLoad` either a
 * subfolder's path without an offset, which opens that folder, or the shown path with
 * `nextOffset`, which asks for its next page.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { pathInFolder } from "./folder-path.ts";
import type { DirectoryListing } from "./use-remote-folder.ts";

interface FolderListProps {
  readonly listing: DirectoryListing | null;
  /** Looks through what is loaded, and asks for nothing. */
  readonly filter: string;
  readonly loading: boolean;
  readonly failed: boolean;
  readonly onLoad: (path: string, offset?: number) => void;
}

export const FolderList = ({ listing, filter, loading, failed, onLoad }: FolderListProps) => {
  const { t } = useLanguage();
  // Before the first listing the defaults give no rows and no pager. The empty message checks
  // `listing` itself, so an unread folder is not reported as having no subfolders.
  const { path = "", directories = [], nextOffset = null } = listing ?? {};
  const wanted = filter.toLowerCase();
  // An empty filter is part of every name, so all rows stay; `DOC` keeps `Documents`, as both
  // sides are lowercased.
  const names = directories.filter((name) => name.toLowerCase().includes(wanted));
  return (
    // With another folder comes another list, at its top.
    <div key={path} className="panel-body">
      <ul aria-label={t("文件夹", "Folders")} aria-busy={loading}>
        {names.map((name) => (
          <li key={name}>
            <button type="button" className="pick-row" onClick={() => onLoad(pathInFolder(path, name))}>
              <ActionIcon kind="folder" colorful />
              <b className="one-line">{name}</b>
              <ActionIcon kind="chevron-right" />
            </button>
          </li>
        ))}
      </ul>
      {listing && names.length === 0 && !loading && !failed && (
        <p className="empty-state">
          {filter
            ? t("已加载的文件夹中没有匹配项", "No matches in loaded folders")
            : t("没有子文件夹", "No subfolders")}
        </p>
      )}
      {nextOffset !== null && !loading && (
        <div className="pager">
          <button type="button" className="button" onClick={() => onLoad(path, nextOffset)}>
            {t("加载更多", "Load more")}
          </button>
        </div>
      )}
      {loading && (
        <div className="folders-loading">
          <p role="status">{t("正在读取文件夹…", "Loading folders…")}</p>
          <span className="ferry-line" />
        </div>
      )}
    </div>
  );
};
