import { useEffect } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { chatMode } from "#ui/composer/chat/chat-mode.ts";
import { addDroppedFiles } from "#ui/composer/draft/dropped-files.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { useFileDragActive } from "./use-file-drag-active.ts";
import "./file-drop.css";

/** Takes the files that are dropped on the window, and says so while they are over it. */
export const FileDrop = () => {
  const { t } = useLanguage();
  const isActive = useFileDragActive();
  useEffect(() => {
    // What has a use of its own for files, such as an open question, lets none through to here.
    window.addEventListener("drop", onShellDrop);
    return () => window.removeEventListener("drop", onShellDrop);
  }, []);
  if (!isActive) return null;
  return (
    <div className="drop-overlay">
      <div>
        <ActionIcon kind="attachment" />
        <b>{t("松开添加为附件", "Drop to add attachments")}</b>
        <small>
          {t("图片 / PDF / 文本代码文件,可多选", "Images / PDFs / text or code files; multiple files allowed")}
        </small>
      </div>
    </div>
  );
};

const onShellDrop = ({ dataTransfer }: DragEvent): void => {
  const files = [...(dataTransfer?.files ?? [])];
  if (files.length > 0 && sendInterfaceEvent("mossferry:drop-files", files)) {
    void addDroppedFiles(chatMode.attachmentRules, files);
  }
};
