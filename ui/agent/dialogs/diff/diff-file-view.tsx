/*
 * Shows one changed file: its name, a legend for numbers and marks, notices about what could not
 * be shown, and then its lines. The notices do not exclude one another or the lines, so a
 * truncated file shows its warning above the hunks that did arrive. The remark that no text
 * changed appears only when there are no hunks and no other notice explains their absence.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import type { DiffFile } from "./diff-data.ts";
import { DiffLines } from "./diff-lines.tsx";

interface DiffFileViewProps {
  readonly file: DiffFile;
  /**
   * Kept by the owner, because this view is mounted anew for each path and would otherwise lose
   * the setting when another file is chosen.
   */
  readonly wrapped: boolean;
  readonly onWrap: (wrapped: boolean) => void;
}

export const DiffFileView = ({ file, wrapped, onWrap }: DiffFileViewProps) => {
  const { t } = useLanguage();
  // A flag that is absent counts as false, and an empty error text gives no notice either.
  const { path, oldPath, hunks, error, binary, truncated } = file;
  return (
    <section className="diff-detail">
      <header>
        <h3>
          {path}
          {oldPath && (
            <small>
              {t("原文件名：", "Previously: ")}
              {oldPath}
            </small>
          )}
        </h3>
        <label className="check-row">
          <input type="checkbox" checked={wrapped} onChange={({ target }) => onWrap(target.checked)} />
          {t("自动换行", "Wrap lines")}
        </label>
      </header>
      <p className="panel-note">
        <span>{t("行号：原文件 → 当前文件", "Line numbers: original → current")}</span>
        <span className="diff-added">+ {t("新增", "Added")}</span>
        <span className="diff-removed">− {t("删除", "Removed")}</span>
      </p>
      {error && <NoticeLine tone="red">{t("无法读取此文件：", "Could not read this file: ") + error}</NoticeLine>}
      {binary && (
        <NoticeLine>
          {t(
            "这是图片或其他二进制文件，无法按文本行展示差异。",
            "This is an image or other binary file; a line-by-line text comparison is unavailable.",
          )}
        </NoticeLine>
      )}
      {truncated && (
        <NoticeLine tone="amber">
          {t("文件过大，预览不完整。", "This file is too large for a complete preview.")}
        </NoticeLine>
      )}
      {!error && !binary && !truncated && hunks.length === 0 && (
        <NoticeLine>
          {t(
            "没有文本行变化（可能仅文件名、权限或空文件发生变化）。",
            "No text lines changed. Only the name, permissions or an empty file may have changed.",
          )}
        </NoticeLine>
      )}
      {hunks.length > 0 && <DiffLines hunks={hunks} wrapped={wrapped} />}
    </section>
  );
};
