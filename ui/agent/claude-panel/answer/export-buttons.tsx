import { memoryFileAttachment } from "#engine/context/attachments/agent-attachments.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { ClaudePanel } from "../use-claude-panel.ts";

interface ExportButtonsProps extends ClaudePanel {
  readonly content: string;
}

/** Takes a conversation out of the app. */
export const ExportButtons = ({ answered, busy, attempt, content }: ExportButtonsProps) => {
  const { t } = useLanguage();
  const fileName = answered.command.target?.split(/[\\/]/).at(-1) || "claude-conversation.txt";
  return (
    <footer className="panel-foot">
      <button
        type="button"
        className="button"
        disabled={busy}
        onClick={() => attempt(() => navigator.clipboard.writeText(content))}
      >
        {t("复制", "Copy")}
      </button>
      <button
        type="button"
        className="button button-ink"
        disabled={busy}
        onClick={() => attempt(() => saveText(fileName, content))}
      >
        {t("保存文件", "Save file")}
      </button>
    </footer>
  );
};

/** Through the phone itself: a web view saves no downloads. A plain browser downloads a text that names its encoding. */
const saveText = (name: string, text: string): Promise<void> => {
  const file = memoryFileAttachment("conversation.txt", new TextEncoder().encode(text));
  return api.attachment.open({ pending: { ...file, name, mediaType: "text/plain;charset=utf-8" } });
};
