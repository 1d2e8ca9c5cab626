/*
 * Draws a numbered frame at a control's area and the matching note at its own place. The mark's
 * index, counted from zero, picks the texts and is kept in the data attributes, while the reader
 * sees one more: index 2 shows 3 and "Web search".
 */
import { useLanguage } from "#engine/language/use-language.ts";
import type { ToolMark } from "../guide-marks.ts";
import { NumberedNote } from "./numbered-note.tsx";

/** A control of the composer with its number, and the note of that number. */
export const ToolHighlight = ({ index, area, note }: ToolMark) => {
  const { t } = useLanguage();
  // An index beyond the table gives no texts, and then neither frame nor note is drawn.
  const [label, line] = toolTexts[index] ?? [];
  if (!label || !line) return null;
  return (
    <>
      <div className="onboarding-highlight onboarding-tool-highlight" data-guide-tool={index} style={area}>
        <span className="guide-number">{index + 1}</span>
      </div>
      <NumberedNote
        number={index + 1}
        label={t(...label)}
        line={t(...line)}
        className="onboarding-tool-note"
        data-guide-note={index}
        style={note}
      />
    </>
  );
};

/**
 * Spread into `t`, so the order of the two must stay. The table below runs in the same order as
 * `toolSelectors`.
 */
type Text = readonly [chinese: string, english: string];

/** What each control is, and what it is good for. */
const toolTexts: readonly (readonly [label: Text, line: Text])[] = [
  [
    ["服务商", "Provider"],
    ["选择 AI 服务商", "Choose AI service"],
  ],
  [
    ["模型", "Model"],
    ["选择型号与费用", "Model and cost"],
  ],
  [
    ["联网", "Web search"],
    ["搜索最新信息", "Search online"],
  ],
  [
    ["配图", "Images"],
    ["回答包含图片", "Images in replies"],
  ],
  [
    ["附件", "Attachments"],
    ["上传图片或文件", "Upload files"],
  ],
  [
    ["听写", "Dictation"],
    ["点击开始／结束", "Tap to start/stop"],
  ],
];
