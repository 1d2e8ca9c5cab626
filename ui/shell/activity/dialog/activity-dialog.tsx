/*
 * Shows the activity list as a dialog with search, filter, jump buttons and a button that marks
 * all as read. The stores and the generating cards are merged into one list, which is then
 * narrowed by filter and query, and only a first stretch of the result is built as rows. That
 * stretch grows by scrolling, by a jump or to reach the row the guide speaks of. Changes of query
 * or filter drop the jump's memory before they take effect. While a guide is given, its course
 * decides when searching is locked and which hint is shown.
 */
import { useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useStore } from "zustand";
import { useShallow } from "zustand/react/shallow";
import { useLanguage } from "#engine/language/use-language.ts";
import { LoadMoreSentinel } from "#ui/agent/dialogs/load-more-sentinel.tsx";
import { Badge } from "#ui/shared/controls/badge.tsx";
import { PlainSelect } from "#ui/shared/controls/icon-select.tsx";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { SearchField } from "#ui/shared/panel/search-field.tsx";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { usePendingDeleteFilter } from "#ui/store/cards/pending-delete-filter.ts";
import { lateCode, OnDemand } from "#ui/store/on-demand.tsx";
import { useGeneratingCards } from "../../cards/use-generating-cards.ts";
import { courseStart, type GuideCourse, nextCourse } from "../guide/guide-course.ts";
import { useActivityState } from "../inbox/activity-state.ts";
import { markAllNoticesRead, scopeItems } from "../inbox/notice-actions.ts";
import type { NoticeTarget } from "../inbox/open-notice.ts";
import { ActivityEntry } from "./activity-entry.tsx";
import {
  type ActivityFilter,
  type ActivityItem,
  type ActivitySource,
  activityInputs,
  filterActivity,
  listActivity,
  rowKey,
} from "./activity-list.ts";
import { JumpButtons } from "./jump-buttons.tsx";
import { useJump } from "./use-jump.ts";
import { useScrollAnchor } from "./use-scroll-anchor.ts";
import "./activity-dialog.css";

export interface ActivityDialogProps {
  /**
   * Held by the parent, so the choice outlives the dialog. The query and the number of built rows
   * start anew with each opening.
   */
  readonly filter: ActivityFilter;
  readonly onFilter: (filter: ActivityFilter) => void;
  /**
   * While the guide has a card, the parent passes a function that does nothing here, so a press on
   * a row leads nowhere.
   */
  readonly onOpen: (notice: NoticeTarget) => void;
  /**
   * Also called when the guide's code cannot be loaded, and handed to the guide as its end.
   */
  readonly onClose: () => void;
  /** What the guide for newcomers explains here; null while it does not. */
  readonly guide: DialogGuide | null;
}

interface DialogGuide {
  /**
   * The card whose finished reply the guide points at. The list takes it in even when no notice
   * tells of it.
   */
  readonly nodeId: string;
  readonly total: number;
  readonly onContinue: () => void;
}

/**
 * Loaded only once a guide is given. The banner and the gesture hint in the row share this one
 * module.
 */
const guideCode = lateCode(() => import("../guide/activity-guide.tsx"));

/** All that has happened, on all canvases or on one. */
export const ActivityDialog = ({ filter, onFilter, onOpen, onClose, guide }: ActivityDialogProps) => {
  const { t } = useLanguage();
  const canvasId = useStore(activityInboxStore, (state) => state.canvasId);
  const [query, setQuery] = useState("");
  // The unfiltered list is kept beside the filtered one, because the text for an empty list
  // depends on which of the two is empty.
  const { all, state } = useActivity(canvasId, guide?.nodeId ?? null);
  const items = useMemo(() => filterActivity(all, { query, filter, state }), [all, query, filter, state]);
  const saving = useActivityState((activity) => activity.saving);
  const openingId = useActivityState((activity) => activity.openingId);
  const list = useRef<HTMLUListElement>(null);
  // The key changes with canvas, filter or query. JSON keeps the three parts distinct, so no
  // canvas (null) differs from one whose id reads "null".
  const capture = useScrollAnchor(list, JSON.stringify([canvasId, filter, query]));
  // Grows only, and is not reset when filter or query change. A shorter list is simply cut at its
  // own end by the slice.
  const [count, setCount] = useState(firstScreenful);
  // flushSync puts the new rows into the DOM before build returns, so a row can be looked up right
  // after it. With 12 rows built, a jump to index 30 builds 42; a jump to index 0 leaves the count
  // as it is.
  const jump = useJump(list, items, {
    onScrolled: capture,
    // With what stands below it, so that it can be brought to the middle.
    build: (index) => flushSync(() => setCount((built) => Math.max(built, index + firstScreenful))),
  });
  // Without a guide no item matches, the index is -1 and guidedRow is undefined. A running row of
  // the same card does not count, since the guide needs the finished reply.
  const guidedIndex = items.findIndex((item) => item.nodeId === guide?.nodeId && item.kind === "done" && !item.running);
  const guidedRow = items[guidedIndex];
  // The guided row is built however far down it stands: at index 20 with a count of 12, 21 rows
  // are built. An index of -1 adds nothing.
  const rows = items.slice(0, Math.max(count, guidedIndex + 1));
  const course = useGuideCourse(guidedRow);
  /** The row that is to be swiped must stay in the list. */
  const searchLocked = guide !== null && course.phase < 3;

  // A query of blanks counts as none, just as in filterActivity.
  const emptyText = (): string => {
    if (query.trim()) return t("没有找到匹配的动态", "No search results");
    return all.length > 0 ? t("没有符合筛选条件的动态", "No matching activity") : t("暂无通知", "No notifications");
  };
  // Rows are keyed by rowKey, so a finished reply keeps its element when its notice changes. The
  // tabIndex of -1 lets code focus a row without making it a tab stop. Below phase 3 the guided
  // row carries the gesture hint; in phase 3 the jump buttons are explained instead.
  return (
    <Dialog
      title={<Title canvasId={canvasId} />}
      titleButtons={
        (filter === "all" || filter === "unread") && <MarkAllButton canvasId={canvasId} locked={guide !== null} />
      }
      banner={
        guide && (
          <OnDemand code={guideCode} onFailure={onClose}>
            {({ ActivityGuide }) => (
              <ActivityGuide {...guide} course={course} row={guidedRow} onScrolled={capture} onEnd={onClose} />
            )}
          </OnDemand>
        )
      }
      className={`notification-inbox activity-dialog is-searchable ${guide ? "activity-guided" : ""}`.trim()}
      onClose={onClose}
    >
      <p className="panel-note">
        {t(
          "最多保留 200 条动态，超出时清理最旧的已读记录；未读始终保留。",
          "Keep up to 200 entries, trimming oldest read entries first. Unread entries are always kept.",
        )}
      </p>
      <div className="activity-search">
        <SearchField
          value={query}
          aria-label={t("搜索动态", "Search activity")}
          placeholder={t("搜索画布、提问或回复…", "Search canvases, prompts or responses…")}
          disabled={searchLocked}
          onChange={({ target }) => {
            jump.forget();
            setQuery(target.value);
          }}
        />
        {query && (
          <button
            type="button"
            className="icon-button"
            aria-label={t("清空搜索", "Clear search")}
            onClick={() => {
              jump.forget();
              setQuery("");
            }}
          >
            <ActionIcon kind="close" />
          </button>
        )}
      </div>
      <div className="activity-tools">
        <span aria-hidden="true">{t("筛选", "Filter")}</span>
        <PlainSelect
          value={filter}
          aria-label={t("筛选动态", "Filter activity")}
          disabled={searchLocked}
          onChange={({ target }) => {
            jump.forget();
            // The value of a select is a plain string. Looking it up gives a typed filter without
            // a cast, and an unknown value becomes "all".
            onFilter(filters.find((known) => known === target.value) ?? "all");
          }}
        >
          <option value="all">{t("全部", "All")}</option>
          <option value="unread">{t("未读", "Unread")}</option>
          <option value="flagged">Flag</option>
          <option value="running">{t("进行中", "In progress")}</option>
        </PlainSelect>
        <JumpButtons items={items} onJump={jump.to} explained={guide !== null && course.phase === 3} />
      </div>
      <ul ref={list} className="panel-body notification-inbox-list" onWheel={jump.forget} onTouchStart={jump.forget}>
        {rows.map((item) => (
          <li
            key={rowKey(item)}
            data-activity-key={rowKey(item)}
            data-activity-guide-target={item === guidedRow ? "" : undefined}
            tabIndex={-1}
          >
            <ActivityEntry
              item={item}
              showsCanvas={canvasId === null}
              opening={item.id === openingId}
              busy={saving || openingId !== null}
              onOpen={onOpen}
            />
            {item === guidedRow && course.phase < 3 && (
              <OnDemand code={guideCode}>
                {({ ActivityGestureHint }) => <ActivityGestureHint flag={course.phase === 2} />}
              </OnDemand>
            )}
          </li>
        ))}
        {rows.length < items.length && (
          <LoadMoreSentinel count={rows.length} load={() => setCount(rows.length + rowsAtOnce)} />
        )}
        {items.length === 0 && <li className="empty-state">{emptyText()}</li>}
      </ul>
    </Dialog>
  );
};

/**
 * The type check refuses unknown names but does not notice a missing one. A filter that is offered
 * as an option but absent here would select "all".
 */
const filters = ["all", "unread", "flagged", "running"] as const satisfies readonly ActivityFilter[];

/**
 * Both the number of rows at the start and the margin built from a jump's target downwards.
 */
const firstScreenful = 12;
/** The others are built when one scrolls or jumps to them. */
const rowsAtOnce = 24;

const useActivity = (canvasId: string | null, guidedId: string | null) => {
  const notices = useStore(activityInboxStore, ({ items }) => items);
  const running = useGeneratingCards();
  const isBeingDeleted = usePendingDeleteFilter();
  // activityInputs returns a new object at each call. The shallow comparison keeps the old one
  // until one of its parts changes, which the memo below relies on.
  const state = useAppStore(useShallow(activityInputs));
  const all = useMemo(() => {
    // Leaves out cards whose deletion is pending as well as those the inbox store holds as
    // removed.
    const isGone: ActivitySource["isGone"] = (item) => isBeingDeleted(item) || activityInboxStore.isRemoved(item);
    return listActivity({ state, notices, running, canvasId, guidedId, isGone });
  }, [state, notices, running, canvasId, guidedId, isBeingDeleted]);
  // The state goes out with the list so that the search reads whole card texts from the same
  // snapshot.
  return { all, state };
};

/** How far the guide has come with its row. */
const useGuideCourse = (row: ActivityItem | undefined): GuideCourse => {
  const [course, setCourse] = useState(courseStart);
  // Without a row, for instance before the reply is there, the course stands still.
  const next = row ? nextCourse(course, row) : course;
  // Set during rendering, so React renders again at once and the outdated course does not reach
  // the screen. nextCourse must return the same object when nothing has moved on, or this would
  // repeat without end.
  if (next !== course) setCourse(next);
  return course;
};

/**
 * Counts notices in the inbox, not rows. A flagged card without a notice can be listed as unread
 * and is not counted here. The result is a number, so only a changed count renders again.
 */
const useUnreadCount = (canvasId: string | null): number =>
  useStore(activityInboxStore, ({ items }) => scopeItems(items, canvasId).filter(({ read }) => !read).length);

const Title = ({ canvasId }: { readonly canvasId: string | null }) => {
  const { t } = useLanguage();
  const unread = useUnreadCount(canvasId);
  // Undefined when the canvas is not listed. That and an empty title both fall back to the general
  // word below.
  const title = useAppStore(({ canvases }) => canvases.find(({ id }) => id === canvasId)?.title);
  return (
    <>
      {t("动态", "Activity")} {unread > 0 && <Badge count={unread} />}
      {canvasId !== null && <small className="one-line">{title || t("画布", "Canvas")}</small>}
    </>
  );
};

interface MarkAllButtonProps {
  readonly canvasId: string | null;
  readonly locked: boolean;
}

const MarkAllButton = ({ canvasId, locked }: MarkAllButtonProps) => {
  const { t } = useLanguage();
  const unread = useUnreadCount(canvasId);
  // The same condition that makes the rows busy, so no second change starts while one is being
  // saved or a card is opening.
  const busy = useActivityState(({ saving, openingId }) => saving || openingId !== null);
  const label =
    canvasId === null ? t("全部标为已读", "Mark all as read") : t("此画布全部标为已读", "Mark this canvas as read");
  return (
    <button
      type="button"
      className="icon-button mark-all-read"
      aria-label={label}
      title={label}
      disabled={locked || unread === 0 || busy}
      onClick={() => void markAllNoticesRead()}
    >
      <ActionIcon kind="check" />
    </button>
  );
};
