import { fileNameFromPath, isImagePath } from "#engine/remote/commands/local-paths.ts";
import { AnswerMarkdown } from "../../answer/answer-markdown.tsx";
import { GeneratedFileLink } from "../../answer/files/generated-file-link.tsx";
import { GeneratedImage } from "../../answer/generated/generated-image.tsx";
import { MarkdownViewContext } from "../../answer/markdown-view.ts";
import { parseUploadedFiles } from "./uploaded-files.ts";
import "./uploaded-file-chips.css";

interface UploadedFileChipsProps {
  readonly nodeId: string;
  readonly message: string;
  /** The message stands in a card on the canvas. */
  readonly cardPreview?: boolean;
}

/** The files that came with a message to an agent. They lie on its computer now. */
export const UploadedFileChips = ({ nodeId, message, cardPreview = false }: UploadedFileChipsProps) => {
  const { sources } = parseUploadedFiles(message);
  return (
    sources.length > 0 && (
      <MarkdownViewContext value={AnswerMarkdown}>
        <div className="uploaded-files">
          {sources.map((source) =>
            isImagePath(source) ? (
              <GeneratedImage
                key={source}
                {...{ nodeId, source, cardPreview }}
                alt={fileNameFromPath(source)}
                previewOnly
              />
            ) : (
              <span key={source} className="uploaded-file">
                <GeneratedFileLink nodeId={nodeId} source={source} />
              </span>
            ),
          )}
        </div>
      </MarkdownViewContext>
    )
  );
};
