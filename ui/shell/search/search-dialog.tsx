/*
 * Lets the user search canvas titles and conversations and opens the hit they choose. The typed
 * query, the chosen places and the scope from the store go into the search hook, whose results
 * fill the list. Choosing a hit moves `opening` to "running", which locks the dialog and disables
 * the hits until the canvas or card has opened. Success closes the dialog; failure leaves it open
 * with a red notice. While the guide shows the search, a strip sits in the banner, and closing
 * first waits for the soft keyboard to go.
 */
import { useState } from "react";
import { useStore } from "zustand";
import { useLanguage } from "#engine/language/use-language.ts";
import { GrowingList } from "#ui/agent/dialogs/growing-list.tsx";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { SearchField } from "#ui/shared/panel/search-field.tsx";
import { visibleHeight } from "#ui/shared/viewport.ts";
import { appStore } from "#ui/store/app-store.ts";
import { openCanvas } from "#ui/store/canvases/open-canvas.ts";
import { lateCode, OnDemand } from "#ui/store/on-demand.tsx";
import { searchDialogStore } from "#ui/store/search-dialog-store.ts";
import { storeSession } from "#ui/store/store-session.ts";
import { navigateToCard } from "../cards/navigate-to-card.ts";
import { ScopePicker } from "./scope-picker.tsx";
import type { SearchPlaces, SearchResult } from "./search-canvases.ts";
import { SearchPlacePicker } from "./search-place-picker.tsx";
import { useCanvasSearch } from "./use-canvas-search.ts";
import { whenKeyboardIsGone } from "./when-keyboard-is-gone.ts";
import "./search-dialog.css";

interface SearchDialogProps {
  /**
   * The dialog keeps no copy of the places: a change goes out through onPlaces and comes back as
   * this prop.
   */
  readonly places: SearchPlaces;
  readonly onPlaces: (places: SearchPlaces) => void;
  /**
   * Runs after a conversation hit has opened, not after a title hit.
   */
  readonly onOpenCard: () => void;
  /** The steps of the guide for newcomers, while it shows the search. */
  readonly guideTotal: number | null;
}

/**
 * The dynamic import keeps the strip out of this module's static imports, as only a guided search
 * shows it.
 */
const stripCode = lateCode(() => import("../guide/coach/search-strip.tsx"));

/** Finds any word in the titles and the conversations of the canvases. */
export const SearchDialog = ({ places, onPlaces, onOpenCard, guideTotal }: SearchDialogProps) => {
  const { t } = useLanguage();
  const scope = useStore(searchDialogStore, (state) => state.scope);
  const [query, setQuery] = useState("");
  // null at rest; "failed" keeps the red notice up until the next hit is chosen.
  const [opening, setOpening] = useState<"running" | "failed" | null>(null);
  // This request object is new on each render, but the hook compares its single fields, so a
  // render alone does not restart the search.
  const { results, isPartial, searching, retry } = useCanvasSearch({ query, ...places }, scope);

  const guided = guideTotal !== null;
  // The function itself is passed, so React measures once, on the first render. Later renders,
  // perhaps with the keyboard up, leave the value alone.
  const [heightAtRest] = useState(visibleHeight);
  /** The guide goes on at a window of its full size. */
  const close = (): void => {
    if (guided) whenKeyboardIsGone(heightAtRest, searchDialogStore.close);
    else searchDialogStore.close();
  };

  const open = async (result: SearchResult): Promise<void> => {
    // Taken before the wait, so that a session which ends meanwhile can be told afterwards. Then
    // the result is dropped: no state is set, and nothing is closed.
    const session = storeSession();
    setOpening("running");
    // A rejected opening counts the same as one that answers false, so neither leaves the dialog
    // locked.
    const isOpen = await openSearchResult(result).catch(() => false);
    if (session.ended) return;
    setOpening(isOpen ? null : "failed");
    if (!isOpen) return;
    close();
    if (result.nodeId) onOpenCard();
  };

  // The first case that fits wins, so a missing search field is reported even before an empty
  // query. A scope of null means all canvases; only a scope that is a list without entries asks
  // for a canvas.
  const statusText = (): string => {
    if (!places.titles && places.fields.length === 0) {
      return t("请选择至少一项搜索内容", "Select at least one search field");
    }
    if (!query.trim()) return t("输入关键词开始搜索", "Enter keywords to search");
    if (searching) return t("正在搜索…", "Searching…");
    if (scope?.length === 0) return t("请选择至少一个画布", "Select at least one canvas");
    return t(`找到 ${results.length} 条结果`, `${results.length} results`);
  };

  return (
    <Dialog
      title={
        <>
          <ActionIcon kind="search" /> {t("搜索画布与对话", "Search canvases and conversations")}
        </>
      }
      banner={
        guided && (
          <OnDemand code={stripCode}>
            {({ SearchStrip }) => <SearchStrip total={guideTotal} disabled={opening === "running"} onNext={close} />}
          </OnDemand>
        )
      }
      closeLabel={t("关闭搜索", "Close search")}
      className={`canvas-search-dialog is-searchable ${guided ? "search-guided" : ""}`.trim()}
      initialFocus="[type=search]"
      locked={opening === "running"}
      onClose={close}
    >
      <div className="panel-tools">
        <SearchField
          value={query}
          aria-label={t("搜索关键词", "Search keywords")}
          placeholder={t("搜索标题、提问、回答和思考内容…", "Search titles, questions, answers and reasoning…")}
          onChange={({ target }) => setQuery(target.value)}
        />
      </div>
      <SearchPlacePicker places={places} onChange={onPlaces} />
      <ScopePicker scope={scope} />
      <div className="panel-body search-results" aria-busy={searching}>
        <p role="status">{statusText()}</p>
        {isPartial && (
          <NoticeLine
            tone="amber"
            button={
              <button type="button" className="button" onClick={retry}>
                {t("重试", "Retry")}
              </button>
            }
          >
            {t("部分画布读取失败，结果可能不完整。", "Some canvases could not be searched. Results may be incomplete.")}
          </NoticeLine>
        )}
        {opening === "failed" && (
          <NoticeLine tone="red">
            {t(
              "无法打开结果，对话可能已删除，请重新搜索。",
              "Could not open this result. It may have been deleted; search again.",
            )}
          </NoticeLine>
        )}
        <GrowingList
          items={results}
          keyOf={({ canvasId, nodeId }) => `${canvasId}:${nodeId ?? "title"}`}
          query={query}
          paused={false}
          renderItem={(result) => (
            <SearchHit result={result} disabled={opening === "running"} onOpen={() => void open(result)} />
          )}
        />
      </div>
    </Dialog>
  );
};

interface SearchHitProps {
  readonly result: SearchResult;
  readonly disabled: boolean;
  readonly onOpen: () => void;
}

/**
 * A hit without a nodeId stands for the title of the canvas, as in the list's key, where "title"
 * takes the place of the id.
 */
const SearchHit = ({ result: { title, nodeId, excerpt }, disabled, onOpen }: SearchHitProps) => {
  const { t } = useLanguage();
  return (
    <button type="button" className="search-hit" disabled={disabled} onClick={onOpen}>
      <span>
        <b>{title}</b> · {nodeId ? t("对话", "Conversation") : t("画布标题", "Canvas title")}
      </span>
      <span>{excerpt}</span>
    </button>
  );
};

/** False when it is gone meanwhile. */
const openSearchResult = async ({ canvasId, nodeId }: SearchResult): Promise<boolean> => {
  // A conversation hit leaves both the opening and the verdict to navigateToCard; the checks below
  // are for title hits.
  if (nodeId) return navigateToCard({ canvasId, nodeId });
  // The results can be older than the list of canvases, so one that has left the list is refused
  // before any opening starts.
  if (!appStore.getState().canvases.some(({ id }) => id === canvasId)) return false;
  await openCanvas(canvasId);
  // Another canvas may have become current during the wait, so success means that the wanted one
  // is current now.
  return appStore.getState().currentCanvasId === canvasId;
};
