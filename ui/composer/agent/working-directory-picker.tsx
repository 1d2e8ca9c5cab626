import { useLanguage } from "#engine/language/use-language.ts";
import "./agent-parts.css";

interface WorkingDirectoryPickerProps {
  readonly engine: "codex" | "claude";
  readonly directory: string;
}

/** Names the folder of a session that has begun: there is nothing left to pick. */
export const WorkingDirectoryPicker = ({ engine, directory }: WorkingDirectoryPickerProps) => {
  const { t } = useLanguage();
  return (
    <p
      className="composer-fact one-line agent-working-directory-readonly"
      data-codex-directory-readonly={engine === "codex" ? "" : undefined}
      title={directory}
    >
      {t("工作目录", "Working directory")}: <b className="select-text">{directory}</b>
    </p>
  );
};
