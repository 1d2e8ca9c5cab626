/*
 * Renders one entry of a command panel: its heading, and under it whichever details it carries.
 * The caller owns the fold state and passes it in; an entry without a fold shows its details at
 * once. A pressed action is handed up whole through `onPress`, and its `confirm` question is not
 * asked here.
 */
import type { ReactNode } from "react";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { Facts } from "#ui/shared/panel/facts.tsx";
import { PanelLinks } from "../dialogs/panel-links.tsx";
import type { CommandPanelAction, CommandPanelItem } from "./panel-records.ts";

interface PanelItemProps {
  readonly item: CommandPanelItem;
  /** Only its title is shown until it is pressed. Null for one that shows all of it. */
  readonly fold: { readonly isOpen: boolean; readonly toggle: () => void } | null;
  /**
   * Holds back the action buttons only. Folding and the links do not depend on it.
   */
  readonly disabled: boolean;
  readonly onPress: (action: CommandPanelAction) => void;
}

export const PanelItem = ({ item, fold, disabled, onPress }: PanelItemProps) => {
  // The title may be an empty string, so `||` is needed here; `??` would leave the heading blank.
  const title = <b>{item.title || item.id}</b>;
  return (
    <>
      {fold ? (
        <button type="button" className="entry-head" aria-expanded={fold.isOpen} onClick={fold.toggle}>
          <ActionIcon kind={fold.isOpen ? "chevron-down" : "chevron-right"} />
          {title}
        </button>
      ) : (
        <p className="entry-head">{title}</p>
      )}
      {(!fold || fold.isOpen) && <PanelItemDetails item={item} disabled={disabled} onPress={onPress} />}
    </>
  );
};

/**
 * Empty texts and empty lists render nothing, and the row for links and actions appears only if
 * one of the two has an entry.
 */
const PanelItemDetails = ({ item, disabled, onPress }: Omit<PanelItemProps, "fold">): ReactNode => {
  // The defaults let the lengths be read when a list is absent.
  const { description, fields = [], text, links = [], actions = [] } = item;
  return (
    <>
      {description && <p className="entry-text">{description}</p>}
      {fields.length > 0 && <Facts facts={fields} />}
      {text && <pre className="code-block">{text}</pre>}
      {links.length + actions.length > 0 && (
        <div className="entry-actions">
          <PanelLinks links={links} className="button" />
          <PanelActions actions={actions} disabled={disabled} onPress={onPress} />
        </div>
      )}
    </>
  );
};

interface PanelActionsProps extends Pick<PanelItemProps, "disabled" | "onPress"> {
  readonly actions: readonly CommandPanelAction[];
}

/**
 * The key joins action, target and label, so two entries alike in all three would clash. A lone
 * action gets the lead style; links beside it are not counted.
 */
export const PanelActions = ({ actions, disabled, onPress }: PanelActionsProps) =>
  actions.map((action) => (
    <button
      key={`${action.action} ${action.target} ${action.label}`}
      type="button"
      className={actions.length === 1 ? "button button-lead" : "button"}
      disabled={disabled}
      onClick={() => onPress(action)}
    >
      {action.label}
    </button>
  ));
