/*
 * Renders one account as a button that chooses it, with a small menu for removing its saved
 * sign-in. Whether that menu shows is up to the parent: a gesture calls onShowActions, and the
 * answer comes back as showsActions. The menu takes the focus when it mounts and reports a press
 * outside it through onLeave, which asks the parent to hide it.
 */
import { useEffect, useRef } from "react";
import type { AccountSummary } from "#engine/backend/session/session-manager.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { useOutsidePress } from "#ui/shared/dismiss/use-outside-press.ts";
import { useLongPress } from "#ui/shared/gestures/use-long-press.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { AccountAvatar } from "./account-avatar.tsx";

interface AccountRowProps {
  readonly account: AccountSummary;
  readonly disabled: boolean;
  readonly showsActions: boolean;
  readonly onShowActions: (shown: boolean) => void;
  readonly onChoose: () => void;
  readonly onForget: () => void;
}

/** One account. All but the one on screen have a menu behind a long press or the other mouse button. */
export const AccountRow = ({ account, disabled, showsActions, onShowActions, onChoose, onForget }: AccountRowProps) => {
  const { t } = useLanguage();
  // An account without an email is shown by its userId.
  const { userId, email, active } = account;
  const showActions = (): void => {
    // Both gestures come through here, so this one test keeps the menu from the active account and
    // from disabled rows.
    if (!active && !disabled) onShowActions(true);
  };
  // Begun for every pointer but a mouse, which has its other button for this.
  const startHold = useLongPress(showActions);

  return (
    <div className="account-row">
      <button
        type="button"
        className="menu-item"
        aria-current={active || undefined}
        disabled={disabled}
        onPointerDown={(event) => event.pointerType !== "mouse" && startHold(event)}
        onContextMenu={(event) => {
          // Keeps the browser's own menu away, even on a row where showActions does nothing.
          event.preventDefault();
          showActions();
        }}
        onClick={onChoose}
      >
        <AccountAvatar userId={userId} email={email} />
        <span className="one-line">{email || userId}</span>
        {active && (
          <span className="account-check" role="img" aria-label={t("当前账号", "Current account")}>
            <ActionIcon kind="check" />
          </span>
        )}
      </button>
      {showsActions && (
        <AccountActionMenu disabled={disabled} onForget={onForget} onLeave={() => onShowActions(false)} />
      )}
    </div>
  );
};

interface AccountActionMenuProps {
  readonly disabled: boolean;
  readonly onForget: () => void;
  readonly onLeave: () => void;
}

const AccountActionMenu = ({ disabled, onForget, onLeave }: AccountActionMenuProps) => {
  const { t } = useLanguage();
  const menu = useRef<HTMLDivElement>(null);
  const item = useRef<HTMLButtonElement>(null);
  // preventScroll matters here: the popup closes this menu on any scroll, so a focus that scrolled
  // the popup would close the menu as it opened.
  useEffect(() => item.current?.focus({ preventScroll: true }), []);
  useOutsidePress([menu], onLeave);
  return (
    <div ref={menu} role="menu" aria-label={t("账号操作", "Account actions")} data-account-actions>
      <button
        type="button"
        className="menu-item"
        ref={item}
        role="menuitem"
        title={t("移除保存的登录，本地数据保留", "Remove saved sign-in; keep local data")}
        disabled={disabled}
        onClick={onForget}
      >
        <ActionIcon kind="close" />
        {t("移除账号", "Remove account")}
      </button>
    </div>
  );
};
