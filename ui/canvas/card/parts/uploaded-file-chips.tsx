/*
 * Draws the files named in a message's upload block, images as previews and the others as links
 * with an icon and a name. The message text is parsed anew at each render, and each path found
 * goes on with the node's id to the component that shows it. AnswerMarkdown is handed down through
 * context for whatever below reads it.
 */
import { fileNameFromPath, isImagePath } from "#engine/remote/commands/local-paths.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { AnswerMarkdown } from "../../answer/answer-markdown.tsx";
import { GeneratedFileLink } from "../../answer/files/generated-file-link.tsx";
import { GeneratedImage } from "../../answer/generated/generated-image.tsx";
import { MarkdownViewContext } from "../../answer/markdown-view.ts";
import { parseUploadedFiles } from "./uploaded-files.ts";
import "./attachment-view.css";
import "./uploaded-file-chips.css";

interface UploadedFileChipsProps {
  readonly nodeId: string;
  readonly message: string;
  /** The message stands in a card on the canvas. */
  readonly cardPreview?: boolean;
}

/** The files that came with a message to an agent. They lie on its computer now. */
export const UploadedFileChips = ({ nodeId, message, cardPreview = false }: UploadedFileChipsProps) => {
  // The paths come encoded for a link and without duplicates, so each can serve as a React key. A
  // message without a valid block gives an empty list, and nothing is drawn.
  const { sources } = parseUploadedFiles(message);
  return (
    sources.length > 0 && (
      <MarkdownViewContext value={AnswerMarkdown}>
        <div className={`uploaded-files ${cardPreview ? "turn-attachments" : "detail-attachments"}`}>
          {sources.map((source) => {
            const file = { nodeId, source };
            const name = fileNameFromPath(source);
            return isImagePath(source) ? (
              <GeneratedImage key={source} {...file} alt={name} cardPreview={cardPreview} previewOnly />
            ) : (
              <GeneratedFileLink key={source} {...file} className="attachment-chip">
                <ActionIcon kind="file" />
                <span className="attachment-name">{name}</span>
              </GeneratedFileLink>
            );
          })}
        </div>
      </MarkdownViewContext>
    )
  );
};
