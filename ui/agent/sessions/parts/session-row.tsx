import { useLanguage } from "#engine/language/use-language.ts";

interface SessionRowProps {
  readonly title?: string | undefined;
  readonly directory?: string | undefined;
  readonly updatedAt: number | undefined;
  /** What can be done with it, besides looking into it. */
  readonly action: string;
  readonly disabled: boolean;
  readonly onDetails: () => void;
  readonly onAction: () => void;
}

export const SessionRow = ({ title, directory, updatedAt = 0, action, disabled, ...on }: SessionRowProps) => {
  const { language, t } = useLanguage();
  return (
    <li className="entry is-brief">
      <p className="entry-head">
        <b>{title || t("未命名会话", "Untitled session")}</b>
      </p>
      <p className="entry-meta">
        <span className="one-line">{directory}</span>
        {updatedAt > 0 && <time>{new Date(updatedAt).toLocaleString(language)}</time>}
      </p>
      <div className="entry-actions">
        <button type="button" className="button" disabled={disabled} onClick={on.onDetails}>
          {t("详情", "Details")}
        </button>
        <button type="button" className="button button-lead" disabled={disabled} onClick={on.onAction}>
          {action}
        </button>
      </div>
    </li>
  );
};
