/*
 * Shows a dialog for walking through a remote computer's folders and handing one back. The
 * toolbar, the typed path, the breadcrumbs and the folder list all go through the one `load` of
 * `useRemoteFolder`, which also supplies the typed path and the filter. From its `listing`,
 * `loading` and `error` the dialog works out which buttons may be pressed. The folder handed back
 * is the one listed, not the text in the path field.
 */
import type { FormEvent } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { SearchField } from "#ui/shared/panel/search-field.tsx";
import { Breadcrumbs } from "./breadcrumbs.tsx";
import { FolderList } from "./folder-list.tsx";
import { useRemoteFolder } from "./use-remote-folder.ts";
import "./folder-browser.css";

interface FolderBrowserDialogProps {
  readonly device: RemoteDevice;
  /** Empty for the computer's home folder. */
  readonly initialDirectory: string;
  /**
   * Gets the path as the listing gives it, just before `onClose` is called.
   */
  readonly onSelect: (path: string) => void;
  readonly onClose: () => void;
}

/** Walks through a computer's folders to the one in which an agent is to work. */
export const FolderBrowserDialog = ({ device, initialDirectory, onSelect, onClose }: FolderBrowserDialogProps) => {
  const { t } = useLanguage();
  const folder = useRemoteFolder(device, initialDirectory);
  // After a failure `listing` still holds the folder shown before. That is why the choose button
  // also checks `loading` and `error`: a listing alone does not mean that the last request
  // succeeded.
  const { listing, loading, error, load, typedPath, filter } = folder;
  const title = t("选择工作目录", "Choose working directory");
  // " /work " loads "/work", while the field keeps the text as typed. Blank input becomes empty
  // and disables Go; passed to `load`, it would open the home folder.
  const goTo = typedPath.trim();

  const go = (event: FormEvent): void => {
    event.preventDefault();
    // Repeats the condition of the Go button, so that a submit event by itself can neither start a
    // second load nor turn an empty field into a jump home.
    if (!loading && goTo) load(goTo);
  };
  const choose = (): void => {
    // There is no listing until the first answer, and then nothing to hand back.
    if (!listing) return;
    onSelect(listing.path);
    onClose();
  };

  return (
    <Dialog
      className="folder-browser is-searchable"
      aria-label={title}
      title={
        <>
          {title}
          <small className="one-line">
            <ActionIcon kind="computer" />
            {device.name}
          </small>
        </>
      }
      closeLabel={t("取消", "Cancel")}
      inPlaceOnPhone
      onClose={onClose}
    >
      <form className="panel-tools" onSubmit={go}>
        <ToolButton icon="home" label={t("主目录", "Home")} disabled={loading} onPress={() => load("")} />
        <ToolButton
          icon="up"
          label={t("上一级", "Parent folder")}
          disabled={loading || !listing?.parent}
          onPress={() => load(listing?.parent ?? "")}
        />
        <input
          className="text-field"
          aria-label={t("目录路径", "Folder path")}
          placeholder={t("输入完整目录路径", "Enter an absolute folder path")}
          autoCapitalize="off"
          autoComplete="off"
          spellCheck={false}
          enterKeyHint="go"
          value={typedPath}
          onChange={({ target }) => folder.setTypedPath(target.value)}
        />
        <button type="submit" className="button" disabled={loading || !goTo}>
          {t("前往", "Go")}
        </button>
      </form>
      {listing && <Breadcrumbs path={listing.path} disabled={loading} onGo={load} />}
      <div className="folder-filter">
        <SearchField
          aria-label={t("筛选已加载的文件夹", "Filter loaded folders")}
          placeholder={t("筛选已加载的文件夹…", "Filter loaded folders…")}
          value={filter}
          onChange={({ target }) => folder.setFilter(target.value)}
        />
        {filter && (
          <button type="button" className="button" onClick={() => folder.setFilter("")}>
            {t("清除", "Clear")}
          </button>
        )}
      </div>
      {error !== null && (
        <NoticeLine
          tone="red"
          button={
            <button type="button" className="button" onClick={folder.retry}>
              {t("重试", "Retry")}
            </button>
          }
        >
          {translateError(error)}
        </NoticeLine>
      )}
      <FolderList listing={listing} filter={filter} loading={loading} failed={error !== null} onLoad={load} />
      <footer className="panel-foot">
        <p>
          <small>{t("当前目录", "Current folder")}</small>
          {listing?.path ?? "—"}
        </p>
        <button
          type="button"
          className="button button-ink"
          disabled={loading || !listing || error !== null}
          onClick={choose}
        >
          {t("选择此文件夹", "Choose this folder")}
        </button>
      </footer>
    </Dialog>
  );
};

/**
 * The label is both the accessible name and the tooltip, because the button shows nothing but an
 * icon.
 */
interface ToolButtonProps {
  readonly icon: "home" | "up";
  readonly label: string;
  readonly disabled: boolean;
  /**
   * For the parent button this falls back to an empty path, which would mean home; the button is
   * disabled without a parent, so the fallback mainly satisfies the type.
   */
  readonly onPress: () => void;
}

/**
 * These buttons stand inside the path form. Without `type="button"` a press would also submit the
 * form and load the typed path.
 */
const ToolButton = ({ icon, label, disabled, onPress }: ToolButtonProps) => (
  <button type="button" className="icon-button" aria-label={label} title={label} disabled={disabled} onClick={onPress}>
    <ActionIcon kind={icon} />
  </button>
);
