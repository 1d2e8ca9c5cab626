/*
 * Draws the open list of references: tabs by kind, the grouped options, then notes on loading,
 * errors and warnings. It holds no choice of its own, since the tab, the active row and the picks
 * come in as props and clicks go back through callbacks. Focus stays in the text field, so the
 * active row is marked by attributes and scrolled into view instead of being focused.
 */
import { type MouseEvent, useLayoutEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { CodexReference } from "#engine/remote/commands/envelope.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import {
  isSameReference,
  type ReferenceItem,
  type ReferenceKind,
  referenceDetail,
  referenceName,
} from "./reference-items.ts";
import { referenceKindIcons, referenceKindLabels } from "./reference-kinds.ts";
import "#ui/shared/panel/suggestions.css";
import "./references.css";

interface ReferenceListProps {
  readonly id: string;
  /**
   * Groups are drawn in this order, while the arrow keys walk through `items`. The two orders have
   * to agree, or the mark would jump between groups.
   */
  readonly kinds: readonly ReferenceKind[];
  readonly tab: ReferenceKind | "all";
  /** By kind. */
  readonly items: readonly ReferenceItem[];
  /**
   * An index into `items` as a whole, not into one group.
   */
  readonly active: number;
  /**
   * Compared by kind and path, so a row gets its check mark even when the catalog was loaded anew
   * and holds other objects.
   */
  readonly selected: readonly CodexReference[];
  readonly loading: boolean;
  readonly error: string | null;
  /** What the computer could not look through. */
  readonly warnings: readonly string[];
  readonly onTab: (tab: ReferenceKind | "all") => void;
  readonly onPick: (item: ReferenceItem) => void;
}

export const ReferenceList = (props: ReferenceListProps) => {
  const { id, kinds, items, active, loading, error, warnings } = props;
  const { t } = useLanguage();
  const list = useRef<HTMLDivElement>(null);
  const activeItem = items[active];
  // Runs after the rows are in place, because it finds the active one by its `aria-selected`.
  // "nearest" leaves the list still while that row is already in sight.
  useLayoutEffect(() => {
    if (activeItem) list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
  }, [activeItem]);
  // The composer is as high as it may be, and scrolls. What is being written stays in sight.
  // biome-ignore lint/correctness/useExhaustiveDependencies: with these its height changes
  useLayoutEffect(() => {
    list.current?.closest(".composer-card")?.scrollIntoView({ block: "end" });
  }, [items.length, loading, error]);
  return (
    <div className="suggestions" data-composer-keep-keyboard>
      <ReferenceTabs {...props} />
      <div ref={list} id={id} role="listbox" aria-label={t("选择引用", "Choose reference")}>
        {kinds.map((kind) => (
          <ReferenceGroup key={kind} kind={kind} {...props} />
        ))}
        {items.length === 0 && !loading && (
          <p className="empty-state">{t("没有匹配的可用资源", "No matching available resources")}</p>
        )}
      </div>
      {loading && (
        <p className="panel-note" role="status">
          {t("正在加载资源…", "Loading resources…")}
        </p>
      )}
      {error !== null && <NoticeLine tone="red">{error}</NoticeLine>}
      {warnings.length > 0 && (
        <p className="panel-note">
          {t("未能加载：", "Could not load: ")}
          {warnings.join(" · ")}
        </p>
      )}
      <p className="panel-note">
        {t(
          "输入名称搜索 · ↑↓ 选择 · Enter / Tab 引用 · Esc 关闭",
          "Type to search · ↑↓ choose · Enter / Tab select · Esc close",
        )}
      </p>
    </div>
  );
};

/** The writing goes on in the field. */
const keepFocus = (event: MouseEvent): void => event.preventDefault();

/**
 * "all" is put before the kinds here, as it is a tab but no kind of item. The pressed tab is known
 * from the prop alone, so a click shows once the owner has changed it.
 */
const ReferenceTabs = ({ kinds, tab: shown, onTab }: ReferenceListProps) => {
  const { t } = useLanguage();
  return (
    <fieldset className="tabs" aria-label={t("引用类型", "Reference types")}>
      {(["all", ...kinds] as const).map((tab) => (
        <button key={tab} type="button" aria-pressed={tab === shown} onMouseDown={keepFocus} onClick={() => onTab(tab)}>
          {tab === "all" ? t("全部", "All") : t(...referenceKindLabels[tab])}
        </button>
      ))}
    </fieldset>
  );
};

const ReferenceGroup = ({
  id,
  kind,
  items,
  active,
  selected,
  onPick,
}: ReferenceListProps & { readonly kind: ReferenceKind }) => {
  const { t } = useLanguage();
  // Place of this group within `items`. As items come sorted by kind, a group is one unbroken run,
  // and `first + place` is a row's index in the whole list. With two files and one skill, the
  // skill has first 2 and place 0, so its id ends in "-2", which is what the field's
  // `aria-activedescendant` names.
  const first = items.findIndex((item) => item.kind === kind);
  const members = items.filter((item) => item.kind === kind);
  // A kind without items shows no heading. It also means that the -1 from `findIndex` is never
  // used for an id.
  if (members.length === 0) return null;
  return (
    <fieldset aria-label={t(...referenceKindLabels[kind])}>
      <h4 role="presentation">
        {t(...referenceKindLabels[kind])} <span>{members.length}</span>
      </h4>
      {members.map((item, place) => (
        <button
          key={item.path}
          type="button"
          id={`${id}-${first + place}`}
          role="option"
          className="pick-row"
          tabIndex={-1}
          aria-selected={first + place === active}
          title={[item.name, item.description, item.path].filter(Boolean).join("\n")}
          onMouseDown={keepFocus}
          onClick={() => onPick(item)}
        >
          <ActionIcon kind={referenceKindIcons[kind]} />
          <b className="one-line">{referenceName(item)}</b>
          <small className="one-line">{referenceDetail(item)}</small>
          {selected.some((other) => isSameReference(item, other)) && (
            <span className="reference-mark" role="img" aria-label={t("已引用", "Referenced")}>
              <ActionIcon kind="check" />
            </span>
          )}
        </button>
      ))}
    </fieldset>
  );
};
