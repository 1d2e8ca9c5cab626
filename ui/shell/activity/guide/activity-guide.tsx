/*
 * Shows the coach panel for the current phase: what to do with the row, a button that ends the
 * tour and, in phase 3, one that continues it, together with a numbered note for each activity
 * kind. The phase comes in with `course` and is not changed here; the panel only words it.
 * useGuideLayout places the panel and the notes, which it finds in the DOM by their data
 * attributes. While the row is not listed, phases 0 to 2 show a waiting text instead of
 * instructions.
 */
import { useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { CoachStep } from "../../guide/coach/coach-step.tsx";
import { NumberedNote } from "../../guide/placement/marks/numbered-note.tsx";
import { type ActivityKind, activityKinds, jumpTexts } from "../activity-kinds.ts";
import { useActivityState } from "../inbox/activity-state.ts";
import type { GuideCourse } from "./guide-course.ts";
import { useGuideLayout } from "./use-guide-layout.ts";
import "../../guide/coach/coach.css";
import "./activity-guide.css";

export { ActivityGestureHint } from "./gesture-hint.tsx";

interface ActivityGuideProps {
  readonly course: GuideCourse;
  /** The row that the guide speaks of, once it is listed. */
  readonly row: { readonly id: string; readonly read?: boolean } | undefined;
  /** How many steps the whole guide has. */
  readonly total: number;
  /** The list was scrolled by script. */
  readonly onScrolled: () => void;
  /**
   * Offered in phase 3 only, since the earlier phases end by what is done to the row.
   */
  readonly onContinue: () => void;
  /**
   * Offered in every phase, also while the row is still awaited.
   */
  readonly onEnd: () => void;
}

/** The coach beside the list of activity: it has a newcomer read, unread and flag a row, then explains the buttons. */
export const ActivityGuide = ({ course, row, total, onScrolled, onContinue, onEnd }: ActivityGuideProps) => {
  const { t, language } = useLanguage();
  const coach = useRef<HTMLElement>(null);
  // Changes only the words and the tone of the waiting line; the phase does not hang on it here.
  const saving = useActivityState((activity) => activity.saving);
  const { phase } = course;
  const explainsButtons = phase === 3;
  // The row's id and the language go along so that the layout is measured again when either
  // changes, as both can change the room that is needed.
  useGuideLayout(coach, { phase, rowId: row?.id, language, onScrolled });

  return (
    <>
      <section
        ref={coach}
        className="coach activity-guide"
        aria-label={t("新手指引", "Getting started")}
        data-activity-guide-phase={phase}
      >
        <CoachStep step={7} total={total} topic="Activity" />
        {row || explainsButtons ? (
          <>
            {!explainsButtons && (
              <p className="coach-print" data-guide-read-state={row?.read ? "read" : "unread"}>
                {row?.read ? t("已读", "Read") : t("未读", "Unread")}
              </p>
            )}
            <h2 aria-live="polite">{t(...titleOf(course, row?.read === true))}</h2>
            <p className="coach-text">{t(...instructions[phase])}</p>
          </>
        ) : (
          <p className="coach-text" role="status">
            {t("等待这张卡片的动态同步…", "Waiting for this card’s activity to sync…")}
          </p>
        )}
        <footer>
          <button type="button" className="button" onClick={onEnd}>
            {t("结束指引", "End tour")}
          </button>
          {explainsButtons ? (
            <button type="button" className="button button-ink" onClick={onContinue}>
              {t("继续指引", "Continue tour")}
            </button>
          ) : (
            row && (
              <span className="coach-waiting" data-tone={saving ? "sky" : "amber"} role="status">
                {saving ? t("正在保存…", "Saving…") : t("等待你的操作", "Waiting for your action")}
              </span>
            )
          )}
        </footer>
      </section>
      {explainsButtons && <IconNotes />}
    </>
  );
};

/**
 * Spread into `t`, so the order of the two languages matters.
 */
type Text = readonly [chinese: string, english: string];

/**
 * Worded by what the row was at the start, so that the title of a phase does not flip with the
 * row. With `wasRead` true, phase 0 asks for unread and phase 1 for read again, although the row
 * is unread by then.
 */
const titleOf = ({ phase, wasRead }: GuideCourse, isRead: boolean): Text => {
  // `wasRead` is null until the course has seen the row, and its present state stands in for it. A
  // `||` would also pass over a `wasRead` of false.
  const before = wasRead ?? isRead;
  if (phase === 0) {
    return before
      ? ["把这条动态标为未读", "Mark this activity unread"]
      : ["把这条动态标为已读", "Mark this activity read"];
  }
  if (phase === 1) return before ? ["再改回已读", "Mark it read again"] : ["再改回未读", "Mark it unread again"];
  return phase === 2 ? ["添加旗标", "Add a flag"] : ["认识按钮和图标", "Activity controls and icons"];
};

const toggleInstruction: Text = [
  "在高亮动态上向右滑动，切换已读 / 未读。紫色圆点表示未读，已读后消失。",
  "Swipe right on the highlighted activity to toggle read / unread. A purple dot means unread and disappears when read.",
];
/**
 * Indexed by the phase, so the order must be that of GuidePhase. The first two phases share a text
 * because the same swipe changes the row and changes it back.
 */
const instructions: readonly [Text, Text, Text, Text] = [
  toggleInstruction,
  toggleInstruction,
  [
    "在高亮动态上向左滑动，添加红旗标记。旗标和已读状态相互独立。",
    "Swipe left on the highlighted activity to add a red flag. Flags are independent of read status.",
  ],
  [
    "按编号查看各个图标旁的说明。角标数字表示对应动态的数量。",
    "Match each numbered hint to its icon. Badges show the number of matching activities.",
  ],
];

/**
 * Number and id are built just as in JumpButtons: `index + 1` over the same `activityKinds`, and
 * the id that the button names in `aria-describedby`. A change on one side alone would part the
 * notes from their buttons.
 */
const IconNotes = () => {
  const { t } = useLanguage();
  return (
    // biome-ignore lint/a11y/useSemanticElements: it groups notes, not fields
    <div role="group" aria-label={t("图标说明", "Icon hints")}>
      {activityKinds.map((kind, index) => (
        <NumberedNote
          key={kind}
          number={index + 1}
          label={t(...kindTexts[kind])}
          line={t(...jumpTexts[kind])}
          id={`activity-jump-help-${kind}`}
          className="activity-icon-note"
          data-activity-icon-help={kind}
        />
      ))}
    </div>
  );
};

const kindTexts: Readonly<Record<ActivityKind, Text>> = {
  running: ["进行中", "In progress"],
  unread: ["未读", "Unread"],
  flagged: ["旗标", "Flagged"],
};
