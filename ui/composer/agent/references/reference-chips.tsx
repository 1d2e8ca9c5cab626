import { useLanguage } from "#engine/language/use-language.ts";
import type { CodexReference } from "#engine/remote/commands/envelope.ts";
import { browserExtensionUrl } from "#engine/shared/build-settings.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { referenceName } from "./reference-items.ts";
import { referenceKindIcons, referenceKindLabels } from "./reference-kinds.ts";
import "./references.css";

interface ReferenceChipsProps {
  readonly references: readonly CodexReference[];
  readonly onRemove: (reference: CodexReference) => void;
}

/** To what the message refers. */
export const ReferenceChips = ({ references, onRemove }: ReferenceChipsProps) => {
  const { t } = useLanguage();
  if (references.length === 0) return null;
  return (
    <>
      <fieldset className="reference-chips" aria-label={t("已选引用", "Selected references")}>
        {references.map((reference) => (
          <span
            key={`${reference.kind}/${reference.path}`}
            title={`${t(...referenceKindLabels[reference.kind])} · ${reference.path}`}
          >
            <ActionIcon kind={referenceKindIcons[reference.kind]} />
            <span className="one-line">{referenceName(reference)}</span>
            <button
              type="button"
              className="icon-button"
              aria-label={`${t("移除", "Remove")} ${reference.name}`}
              onClick={() => onRemove(reference)}
            >
              <ActionIcon kind="close" />
            </button>
          </span>
        ))}
      </fieldset>
      {references.some(({ kind }) => kind === "browser") && (
        <p className="composer-note">
          {t(
            "首次连接浏览器需安装扩展，再按提示共享标签页。",
            "Install the extension, then share a tab when prompted on first connection.",
          )}{" "}
          <a href={browserExtensionUrl} target="_blank" rel="noreferrer">
            {t("安装扩展", "Install extension")}
          </a>
        </p>
      )}
    </>
  );
};
