/*
 * Renders a dialog with a row for each account and menu items for the actions below. Its own state
 * is only which row has its menu open; work in progress belongs to the actions object. A press
 * calls one of the actions, and their busy, waiting and occupied come back as props that decide
 * labels and what is disabled. The outcome, or a failure to read the accounts, appears in the
 * status line at the end.
 */
import { useEffect, useRef, useState } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { ActionIconKind } from "#ui/shared/icons/action-icon-paths.ts";
import { AccountRow } from "./account-row.tsx";
import type { AccountActions } from "./use-account-actions.ts";
import type { DeviceAccounts } from "./use-device-accounts.ts";

interface AccountPopupProps {
  readonly device: DeviceAccounts;
  readonly actions: AccountActions;
  /** Undefined while it is not known. */
  readonly syncing: boolean | undefined;
  readonly onClose: () => void;
}

/** The accounts on this device, and below them what can be done: add one, sync, sign out. */
export const AccountPopup = ({ device, actions, syncing, onClose }: AccountPopupProps) => {
  const { t } = useLanguage();
  const popup = useRef<HTMLDivElement>(null);
  // The userId of the row whose menu is open. One value for the whole list means that at most one
  // menu shows.
  const [actionsFor, setActionsFor] = useState<string | null>(null);
  const { status } = device;
  const accounts = device.accounts ?? [];
  // busy names the action that runs, waiting tells of a sign-in in the browser, and occupied is
  // either. The cancel item needs waiting without busy, so it appears once the call that opens the
  // page has ended. Syncing and signing out look only at busy and stay possible during the wait.
  const { busy, waiting, occupied } = actions;
  // What an action has to tell hides a failure to read the accounts.
  const message = actions.message || device.failure;

  const closeActions = (): void => {
    setActionsFor(null);
    // The row's menu held the focus. Without this it would drop out of the dialog when the menu
    // goes.
    popup.current?.focus({ preventScroll: true });
  };
  useEffect(() => popup.current?.focus({ preventScroll: true }), []);
  // Dismissal goes one step at a time: with a row's menu open it closes only that, and the next
  // one closes the popup.
  const stepBack = actionsFor === null ? onClose : closeActions;
  useDismiss(true, stepBack);

  return (
    <div
      className="account-popup"
      ref={popup}
      role="dialog"
      aria-label={t("账号", "Accounts")}
      tabIndex={-1}
      onScroll={() => setActionsFor(null)}
    >
      <h2>{t("此设备上的账号", "Accounts on this device")}</h2>
      {accounts.map((account) => (
        <AccountRow
          key={account.userId}
          account={account}
          disabled={occupied && !account.active}
          showsActions={actionsFor === account.userId}
          onShowActions={(shown) => setActionsFor(shown ? account.userId : null)}
          onChoose={() => (account.active ? onClose() : actions.switchTo(account.userId))}
          onForget={() => {
            // Closed first, so the focus is already on the dialog when the row disappears.
            closeActions();
            void actions.forget(account.userId);
          }}
        />
      ))}
      {accounts.length > 0 && <hr />}
      <MenuItem
        icon="plus"
        disabled={occupied || !status?.browserLoginAvailable}
        onPress={() => actions.signInThroughBrowser("add-account")}
      >
        {busy === "login" || waiting ? t("正在登录…", "Signing in…") : t("添加账号", "Add account")}
      </MenuItem>
      {waiting && !busy && (
        <MenuItem icon="close" onPress={actions.cancelWait}>
          {t("取消等待登录", "Cancel sign-in wait")}
        </MenuItem>
      )}
      {status?.browserLoginAvailable === false && (
        <p className="account-note">{t("网页登录尚未配置。", "Browser sign-in is not configured.")}</p>
      )}
      {accounts.some(({ active }) => active) && (
        <>
          <MenuItem icon="refresh" disabled={busy !== null || syncing !== false} onPress={actions.syncNow}>
            {syncing || busy === "sync" ? t("同步中…", "Syncing…") : t("立即同步", "Sync now")}
          </MenuItem>
          <MenuItem icon="external" disabled={busy !== null} onPress={actions.signOut}>
            {t("退出当前账号", "Sign out of this account")}
          </MenuItem>
        </>
      )}
      {/* Always there, since a screen reader tells only of changes to a region that it knows. */}
      <p className="account-outcome" role="status">
        {busy === "switch" ? t("正在打开账号…", "Opening account…") : message && translateError(message)}
      </p>
    </div>
  );
};

interface MenuItemProps {
  readonly icon: ActionIconKind;
  readonly disabled?: boolean;
  readonly onPress: () => void;
  readonly children: string;
}

/**
 * The click event is not passed on, so actions given directly, such as syncNow, get no argument.
 * The spread comes last, so what the hook returns wins over a prop of the same name.
 */
const MenuItem = ({ icon, disabled = false, onPress, children }: MenuItemProps) => (
  <button type="button" className="menu-item" onClick={() => onPress()} {...useKeptDisabled(disabled)}>
    <ActionIcon kind={icon} />
    <span>{children}</span>
  </button>
);
