import { type ReactNode, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { fileNameFromPath, isMarkdownPath } from "#engine/remote/commands/local-paths.ts";
import { type ComputerFile, GeneratedFile } from "./generated-file.tsx";
import { MarkdownFileViewer } from "./markdown-file-viewer.tsx";
import { TextButton } from "./text-button.tsx";

interface GeneratedFileLinkProps extends ComputerFile {
  /** Without it, the file's name. */
  readonly children?: ReactNode;
  /** Without it, the link looks like any other. */
  readonly className?: string;
}

/** Leads to a file of the card's computer: Markdown is read here, anything else in the app for it. Another file starts anew. */
export const GeneratedFileLink = (props: GeneratedFileLinkProps) => (
  <FileLink key={`${props.nodeId} ${props.source}`} {...props} />
);

const FileLink = ({ nodeId, source, children, className }: GeneratedFileLinkProps) => {
  const { t } = useLanguage();
  const [isReading, setReading] = useState(false);
  return (
    <GeneratedFile nodeId={nodeId} source={source}>
      {(opener, { progress, runFileAction }) => (
        <>
          <TextButton
            {...opener}
            className={className}
            busy={progress !== null}
            title={t("长按或右键显示文件操作", "Long press or right-click for file actions")}
            onPress={() => {
              if (isMarkdownPath(source)) setReading(true);
              else void runFileAction("open");
            }}
          >
            {children ?? fileNameFromPath(source)}
          </TextButton>
          {isReading && <MarkdownFileViewer nodeId={nodeId} source={source} onClose={() => setReading(false)} />}
        </>
      )}
    </GeneratedFile>
  );
};
