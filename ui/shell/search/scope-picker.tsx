/*
 * Shows the search scope on a button and, while open, a panel of checkboxes to change it. The
 * scope comes in as a property and each change goes to the search dialog store; only the open
 * state is held here. Null stands for all canvases and an empty list for none, and the two must
 * not be mixed up.
 */
import { type FocusEvent, useRef, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { useOutsidePress } from "#ui/shared/dismiss/use-outside-press.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useAppStore } from "#ui/store/app-store.ts";
import { searchDialogStore } from "#ui/store/search-dialog-store.ts";

/** Which canvases are searched; null for all. */
export const ScopePicker = ({ scope }: { readonly scope: readonly string[] | null }) => {
  const { t } = useLanguage();
  const canvases = useAppStore((state) => state.canvases);
  const [open, setOpen] = useState(false);
  const picker = useRef<HTMLFieldSetElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  useOutsidePress([picker], () => setOpen(false));
  // The focused checkbox vanishes with the panel, so the focus is handed back to the button.
  useDismiss(open, () => {
    setOpen(false);
    button.current?.focus();
  });

  // Follows the order of the canvases, not of the scope, and drops ids without a canvas: with
  // scope ["a", "gone"] and only "a" in the store, the summary is the title of "a".
  const chosen = canvases.filter(({ id }) => scope?.includes(id));
  const summary = (): string => {
    // Has to come first: for a null scope `chosen` is empty too, and the text would ask to select
    // canvases.
    if (scope === null) return t("全部画布", "All canvases");
    if (chosen.length > 1) return t(`已选择 ${chosen.length} 个画布`, `${chosen.length} canvases selected`);
    return chosen[0]?.title ?? t("选择画布", "Select canvases");
  };
  // From null, ticking "a" gives ["a"], so the search narrows from all to that one. Unticking it
  // again gives [], not null: nothing is chosen then.
  const toggle = (canvasId: string): void =>
    searchDialogStore.setScope(
      scope?.includes(canvasId) ? scope.filter((id) => id !== canvasId) : [...(scope ?? []), canvasId],
    );

  return (
    <fieldset
      ref={picker}
      className="search-scope"
      onBlur={({ currentTarget, relatedTarget }: FocusEvent) => {
        // Closes when the focus moves to an element outside. Without a `relatedTarget` the focus
        // went to no element, as after a press on plain text, and the panel stays.
        if (relatedTarget && !currentTarget.contains(relatedTarget)) setOpen(false);
      }}
    >
      <button ref={button} type="button" aria-expanded={open} title={summary()} onClick={() => setOpen(!open)}>
        <span>
          {t("画布范围", "Canvases")}
          <span className="visually-hidden">{t("：", ": ")}</span>
        </span>
        <b className="one-line">{summary()}</b>
        <ActionIcon kind={open ? "chevron-up" : "chevron-down"} />
      </button>
      {open && (
        <fieldset className="menu-panel" aria-label={t("选择搜索画布", "Select canvases to search")}>
          <CheckRow checked={scope === null} onToggle={() => searchDialogStore.setScope(scope === null ? [] : null)}>
            {t("全部画布", "All canvases")}
          </CheckRow>
          <hr />
          {canvases.map(({ id, title }) => (
            <CheckRow key={id} checked={scope?.includes(id) ?? false} onToggle={() => toggle(id)}>
              {title}
            </CheckRow>
          ))}
          {canvases.length === 0 && <p className="panel-note">{t("暂无画布", "No canvases yet")}</p>}
        </fieldset>
      )}
    </fieldset>
  );
};

interface CheckRowProps {
  readonly checked: boolean;
  readonly onToggle: () => void;
  readonly children: string;
}

/**
 * The label wraps the box, so a click on the text toggles it as well. The tick follows `checked`
 * alone and changes only when the scope does.
 */
const CheckRow = ({ checked, onToggle, children }: CheckRowProps) => (
  <label className="check-row">
    <input type="checkbox" checked={checked} onChange={onToggle} />
    <span className="one-line">{children}</span>
  </label>
);
