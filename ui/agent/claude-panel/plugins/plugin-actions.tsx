/*
 * Draws the buttons of one list entry and turns each press into a command for `run`. The entry's
 * status chooses the buttons. An "available" one also gets a button that unfolds a menu of scopes,
 * and the scope picked there goes out with "install"; the other actions go at once, with the scope
 * that the item itself names. Whether the menu is open is the only state kept here, and `busy`
 * both disables the buttons and shuts the menu.
 */
import { type RefObject, useRef, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { commandPanelLabel } from "#engine/remote/commands/panel-labels.ts";
import { moveFocusByArrows } from "#ui/shared/controls/menu-keys.ts";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { useOutsidePress } from "#ui/shared/dismiss/use-outside-press.ts";
import { WebLink } from "../../dialogs/panel-links.tsx";
import type { ClaudePanelItem } from "../panel-records.ts";
import { type PluginCommand, type PluginScope, pluginScopes } from "./plugin-command.ts";

interface PluginActionsProps {
  readonly item: ClaudePanelItem;
  readonly busy: boolean;
  readonly run: (command: PluginCommand) => void;
}

/** What one can do with a plugin or a marketplace. "Install" asks for whom. */
export const PluginActions = ({ item, busy, run }: PluginActionsProps) => {
  const { language, t } = useLanguage();
  const { id, status = "", repositoryUrl } = item;
  const root = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Set while rendering, not in an effect, so React renders again at once and no menu can be
  // pressed while a command runs. The second pass finds `isOpen` false, which ends the loop, and
  // the menu does not come back when `busy` ends.
  if (isOpen && busy) setOpen(false);
  const close = (): void => setOpen(false);

  // Looking the scope up in `pluginScopes` narrows its type and turns an unknown one into
  // undefined. "details" on an item of scope "project" sends that scope along.
  const press = (action: string, scope = pluginScopes.find((known) => known === item.scope)): void => {
    close();
    run({ action, target: id, scope });
  };
  return (
    <div ref={root} className="entry-actions" data-plugin-menu-open={isOpen}>
      {status === "available" && (
        <button
          type="button"
          className="button button-lead"
          aria-haspopup="menu"
          aria-expanded={isOpen}
          disabled={busy}
          onClick={() => setOpen(!isOpen)}
        >
          {t("安装", "Install")}
          <span aria-hidden="true">▾</span>
        </button>
      )}
      {actionsOf(status).map((action) => (
        <button key={action} type="button" className="button" disabled={busy} onClick={() => press(action)}>
          {commandPanelLabel(action, language)}
        </button>
      ))}
      <WebLink className="button" url={repositoryUrl} onFollow={close}>
        {t("查看仓库", "View repository")}
      </WebLink>
      {isOpen && <ScopeMenu root={root} onChoose={(scope) => press("install", scope)} onClose={close} />}
    </div>
  );
};

/**
 * Installing is missing here because it needs a scope first. "enabled" offers "disable"; a status
 * not named here, also the empty one of an item without status, offers "enable".
 */
const actionsOf = (status: string): readonly string[] => {
  if (status === "available") return ["details"];
  if (status === "marketplace") return ["marketplace-update", "marketplace-remove"];
  return ["details", status === "enabled" ? "disable" : "enable", "update", "uninstall", "configure"];
};

interface ScopeMenuProps {
  /** The buttons to which the menu belongs, that for installing first. */
  readonly root: RefObject<HTMLElement | null>;
  readonly onChoose: (scope: PluginScope) => void;
  readonly onClose: () => void;
}

const ScopeMenu = ({ root, onChoose, onClose }: ScopeMenuProps) => {
  const { t } = useLanguage();
  // The whole root counts as inside, with the button that opened the menu. Otherwise a press on
  // that button could close the menu, and its click open it again.
  useOutsidePress([root], onClose);
  useDismiss(true, () => {
    // The first button in the root is the one for installing. It takes the focus before the menu
    // goes, since a focused menu item would take the focus with it.
    root.current?.querySelector("button")?.focus();
    onClose();
  });
  const labels: Readonly<Record<PluginScope, string>> = {
    user: t("为我安装（个人范围）", "Install for you (user scope)"),
    project: t("为仓库所有协作者安装（项目范围）", "Install for all collaborators (project scope)"),
    local: t("仅为我在此仓库安装（本地范围）", "Install for you in this repo only (local scope)"),
  };
  return (
    <div ref={enterMenu} role="menu" className="menu-panel" tabIndex={-1} onKeyDown={moveFocusByArrows}>
      {pluginScopes.map((scope) => (
        <button key={scope} type="button" role="menuitem" className="menu-item" onClick={() => onChoose(scope)}>
          {labels[scope]}
        </button>
      ))}
    </div>
  );
};

/** The last entries of a list have their menu below what is in sight. */
const enterMenu = (menu: HTMLElement | null): void => {
  // Focusing alone would scroll only to the first item; the next line brings the whole menu into
  // sight. As a constant outside the component this ref runs when the menu appears, and with null
  // when it goes. An inline function would run after each render and pull the focus back to the
  // first item.
  menu?.querySelector("button")?.focus({ preventScroll: true });
  menu?.scrollIntoView({ block: "nearest" });
};
