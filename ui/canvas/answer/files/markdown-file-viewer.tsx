/*
 * Reads a Markdown file through `api` and shows it in a dialog, either typeset or as source.
 * Mounting starts the reading, which ends in a text or an error; until then a wait box stands
 * there. The retry button repeats the same request. Switching between the two views uses the text
 * already held and reads nothing again.
 */
import { use, useCallback, useEffect, useState } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { fileNameFromPath } from "#engine/remote/commands/local-paths.ts";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { WaitBox } from "#ui/shared/panel/wait-box.tsx";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { limitCombiningMarks } from "../combining-marks.ts";
import { inStretches } from "../long-text.tsx";
import { MarkdownViewContext } from "../markdown-view.ts";
import type { ComputerFile } from "./generated-file.tsx";
import "./markdown-file-viewer.css";

interface MarkdownFileViewerProps extends ComputerFile {
  readonly onClose: () => void;
}

/** A Markdown file of the card's computer, set for reading or as it is written. Its links lead on from its folder. */
export const MarkdownFileViewer = ({ nodeId, source, onClose }: MarkdownFileViewerProps) => {
  const { t } = useLanguage();
  // `AnswerMarkdown` passes itself down through this context, so the file is set by the same
  // component as the answer that links to it.
  const MarkdownView = use(MarkdownViewContext);
  // Null means not read yet. An empty file is an empty string and counts as read, which is why the
  // checks below compare with null.
  const [text, setText] = useState<string | null>(null);
  const [showsSource, setShowsSource] = useState(false);
  const { error, run } = useScopedRequest();
  // Kept stable between renders, because the effect below reads again whenever this function
  // changes: for another file, but not for a switch of the view.
  const read = useCallback(() => run(() => readMarkdown({ nodeId, source }), setText), [run, nodeId, source]);
  useEffect(() => void read(), [read]);

  return (
    <Dialog
      className="markdown-viewer nodrag nopan nowheel"
      data-markdown-viewer=""
      title={<span title={source}>{fileNameFromPath(source)}</span>}
      closesByWord
      initialFocus=".panel-head > :last-child"
      titleButtons={
        <button
          type="button"
          className="button"
          aria-pressed={showsSource}
          disabled={text === null}
          onClick={() => setShowsSource(!showsSource)}
        >
          {showsSource ? t("阅读", "Read") : t("源码", "Source")}
        </button>
      }
      onClose={onClose}
    >
      <div className="panel-body select-text">
        {text === null && error === null && <WaitBox label={t("正在读取…", "Loading…")} />}
        {error !== null && (
          <div className="markdown-viewer-failure" role="alert">
            <p>{translateError(error)}</p>
            <button type="button" className="button button-line" onClick={() => void read()}>
              {t("重试", "Retry")}
            </button>
          </div>
        )}
        {text !== null && showsSource && <pre>{inStretches(limitCombiningMarks(text))}</pre>}
        {text !== null && !showsSource && MarkdownView && (
          <MarkdownView text={text} nodeId={nodeId} baseSource={source} />
        )}
      </div>
    </Dialog>
  );
};

/**
 * Only a missing text is an error here, an empty one is returned as it is. Throwing lets this case
 * take the same way as a failed request, to the message with the retry button.
 */
const readMarkdown = async ({ nodeId, source }: ComputerFile): Promise<string> => {
  const { text } = await api.codex.generatedFile(nodeId, source, "read");
  if (text === undefined) throw new Error("Markdown preview unavailable");
  return text;
};
