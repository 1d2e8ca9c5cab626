/*
 * Shows the signed-in account with its allowance, and a button that opens a popup for switching,
 * adding, syncing and signing out. Accounts and sign-in status come from one hook, and its refresh
 * is handed to the actions, so that they can read both again after their work. The same device and
 * actions objects go down to the popup. It is mounted only while open, so whatever it holds in
 * state starts afresh at each opening.
 */
import { useRef, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useOutsidePress } from "#ui/shared/dismiss/use-outside-press.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { usePolling } from "#ui/shared/requests/use-polling.ts";
import { AccountAvatar } from "./account-avatar.tsx";
import { AccountPopup } from "./account-popup.tsx";
import { AllowancePanel } from "./allowance/allowance-panel.tsx";
import { useAccountActions } from "./use-account-actions.ts";
import { useDeviceAccounts } from "./use-device-accounts.ts";
import { useSyncStatus } from "./use-sync-status.ts";
import "./account-menu.css";
import "#ui/shared/controls/delayed-placeholder.css";

const refreshDelayMs = 1_500;

interface AccountMenuProps {
  /** Whether the list that holds it is on screen. The popup goes with the list. */
  readonly visible: boolean;
}

/** The account on screen with its allowance, and behind one press all that can be done with accounts. */
export const AccountMenu = ({ visible }: AccountMenuProps) => {
  const { t } = useLanguage();
  const area = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  // Set during render, so React renders again before anything is painted. The test of open ends
  // the loop. Without this, the popup would come back together with the list.
  if (open && !visible) setOpen(false);

  const device = useDeviceAccounts();
  const { accounts, status, refresh } = device;
  const actions = useAccountActions(status?.loginPending ?? false, refresh);
  // Null is passed on as not syncing. Undefined stays undefined, and the popup then keeps its sync
  // item disabled.
  const syncStatus = useSyncStatus();
  const restoring = status?.sessionRecoveryPending ?? false;
  // No event tells of these changes.
  usePolling(restoring || actions.waiting ? "changing" : null, {
    read: refresh,
    pauseMs: () => refreshDelayMs,
    pauseFirst: true,
  });
  // The area holds the button as well as the popup. With the popup alone, a press on the button
  // would close it and the click that follows would open it again.
  useOutsidePress([area], () => setOpen(false));

  const active = accounts?.find((account) => account.active);
  // True only before the first answer. A failure ends it too, so the placeholder does not stay for
  // good.
  const reading = !accounts && !device.failure;
  const label = (): string => {
    if (active) return active.email || t("当前账号", "Current account");
    if (restoring) return t("恢复登录中…", "Restoring sign-in…");
    // Before the first answer, "Sign in" would flash at somebody who is signed in.
    return accounts ? t("登录", "Sign in") : t("当前账号", "Current account");
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears the focus leave the controls inside
    <div
      className="account-area"
      ref={area}
      onBlur={({ relatedTarget }) => {
        // relatedTarget is null when the focus goes to nothing, as when the window loses it, and
        // the popup then stays open.
        if (relatedTarget && !area.current?.contains(relatedTarget)) setOpen(false);
      }}
    >
      {active && <AllowancePanel key={active.userId} userId={active.userId} />}
      {reading && <div className="allowance-place" />}
      <div className="account-anchor">
        <button
          type="button"
          className={reading ? "account-button delayed-placeholder" : "account-button"}
          ref={button}
          aria-haspopup="dialog"
          aria-expanded={open}
          onClick={() => {
            setOpen(!open);
            void refresh();
          }}
        >
          {active ? (
            <AccountAvatar userId={active.userId} email={active.email} />
          ) : (
            <span className="avatar">
              <ActionIcon kind="user" />
            </span>
          )}
          <span className="one-line">{label()}</span>
          <ActionIcon kind="chevrons" />
        </button>
        {open && (
          <AccountPopup
            device={device}
            actions={actions}
            syncing={syncStatus === null ? false : syncStatus?.syncing}
            onClose={() => {
              setOpen(false);
              // The popup takes the focused element with it, so the focus returns to the button,
              // which stays.
              button.current?.focus();
            }}
          />
        )}
      </div>
    </div>
  );
};
