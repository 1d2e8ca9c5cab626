/*
 * Lets the user set the folder in which an agent works on a computer: from a list, by typing, or
 * in a folder dialog. The chosen path belongs to the parent and each of the three ways reports it
 * through `onChange`; the row itself keeps only the mode. Selecting is the resting mode, to which
 * the text field and the dialog both return when they are left.
 */
import { useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { PlainSelect } from "#ui/shared/controls/icon-select.tsx";
import { isComposing } from "#ui/shared/dismiss/dismiss-stack.ts";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { FolderBrowserDialog } from "./folders/folder-browser-dialog.tsx";

interface WorkingDirectoryRowProps {
  readonly device: RemoteDevice;
  readonly engine: AgentEngine;
  readonly directory: string;
  readonly disabled: boolean;
  readonly onChange: (path: string) => void;
}

/**
 * Stands among the option values beside real paths. Choosing it switches to typing and is not
 * passed to `onChange`.
 */
const enterPath = "__enter_path__";
/**
 * Limits the recent folders only. A current folder that is not among them comes on top, so up to
 * 21 paths can be offered.
 */
const mostRecent = 20;

/** The folder is one of the last ones, is typed, or is looked for on the computer. */
export const WorkingDirectoryRow = ({ device, engine, directory, disabled, onChange }: WorkingDirectoryRowProps) => {
  const { t } = useLanguage();
  const [mode, setMode] = useState<"select" | "type" | "browse">("select");
  const { directoryBrowse, recentDirectories } = device.snapshot;
  // `new Set(undefined)` is empty, so a computer that reports no recent folders for this engine
  // gives an empty list. Duplicates go before the cut, or they would take up places and give two
  // options the same key.
  const recent = [...new Set(recentDirectories?.[engine])].slice(0, mostRecent);
  // The select can show a value only if it has an option for it. With `/c` chosen and `/a`, `/b`
  // recent, the list is `/c`, `/a`, `/b`. An empty directory needs no entry, since the placeholder
  // option has the empty value.
  const offered = directory && !recent.includes(directory) ? [directory, ...recent] : recent;
  const label = t("电脑上的工作目录", "Working directory on computer");
  return (
    <>
      <div className="field-row">
        <span>{t("工作目录", "Working directory")}</span>
        {mode === "type" ? (
          <PathField label={label} directory={directory} onChange={onChange} onLeave={() => setMode("select")} />
        ) : (
          <PlainSelect
            className={directory ? "framed-select is-path" : "framed-select"}
            aria-label={label}
            value={directory}
            disabled={disabled}
            onChange={({ target }) => (target.value === enterPath ? setMode("type") : onChange(target.value))}
          >
            <option value="">{t("选择工作目录", "Select working directory")}</option>
            {offered.map((path) => (
              <option key={path} value={path}>
                {path}
              </option>
            ))}
            <option value={enterPath}>{t("输入路径…", "Enter path…")}</option>
          </PlainSelect>
        )}
        <button
          type="button"
          className="button"
          title={
            directoryBrowse ? undefined : t("请更新电脑端以浏览文件夹", "Update the computer app to browse folders")
          }
          disabled={disabled || !directoryBrowse}
          onClick={() => setMode("browse")}
        >
          {t("浏览", "Browse")}
        </button>
      </div>
      {!directoryBrowse && (
        <p>
          {t(
            "更新电脑端后即可浏览文件夹，当前可输入路径。",
            "Update the computer app to browse folders. You can still enter a path.",
          )}
        </p>
      )}
      {mode === "browse" && !disabled && (
        <FolderBrowserDialog
          device={device}
          initialDirectory={directory}
          onSelect={onChange}
          onClose={() => setMode("select")}
        />
      )}
    </>
  );
};

interface PathFieldProps {
  readonly label: string;
  readonly directory: string;
  readonly onChange: (path: string) => void;
  readonly onLeave: () => void;
}

/**
 * Every keystroke goes straight to `onChange`, so the parent sees half-typed paths too. Leaving
 * has nothing to commit and takes nothing back; it only returns to the list, which then offers the
 * typed path.
 */
const PathField = ({ label, directory, onChange, onLeave }: PathFieldProps) => {
  const { t } = useLanguage();
  useDismiss(true, onLeave);
  return (
    <input
      className="text-field"
      // biome-ignore lint/a11y/noAutofocus: it takes the place of the list in which it was chosen
      autoFocus
      aria-label={label}
      placeholder={t("电脑上的完整文件夹路径", "Absolute folder path on computer")}
      autoCapitalize="off"
      autoComplete="off"
      spellCheck={false}
      enterKeyHint="done"
      value={directory}
      onChange={({ target }) => onChange(target.value)}
      onKeyDown={(event) => {
        // An Enter that confirms a candidate of an input method belongs to the text being composed
        // and must not close the field.
        if (event.key !== "Enter" || isComposing(event.nativeEvent)) return;
        event.preventDefault();
        onLeave();
      }}
      onBlur={onLeave}
    />
  );
};
