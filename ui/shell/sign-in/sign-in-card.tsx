/*
 * Offers the ways to sign in and tells how the attempt stands. The status from the props and the
 * state of the account actions together decide which buttons are disabled and which notes appear.
 * Saved accounts are read separately, and choosing one goes to the same actions as the browser
 * button, so that either being under way disables both. Messages from failed reads of the list end
 * up in those actions too and share one line with the other errors.
 */
import { useEffect, useEffectEvent, useState } from "react";
import type { AuthStatus } from "#engine/backend/session/auth-service.ts";
import type { AccountSummary } from "#engine/backend/session/session-manager.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { UpdateHintButton } from "#ui/canvas/card/parts/update-hint-button.tsx";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { AppLogo } from "#ui/shared/icons/app-logo.tsx";
import { AccountAvatar } from "../account/account-avatar.tsx";
import { type AccountActions, useAccountActions } from "../account/use-account-actions.ts";
import "#ui/shared/controls/delayed-placeholder.css";
import "./sign-in-card.css";

export interface SignInCardProps {
  readonly status: AuthStatus | null;
  /** Why the status could not be read. */
  readonly error: string | null;
  /** Why the last sign-in failed. */
  readonly authMessage: string | null;
  /**
   * Handed to the account actions and also run by the button that checks the status again.
   */
  readonly onRefresh: () => Promise<unknown>;
}

/** The ways in: an account that is still signed in on this device, or the browser. */
export const SignInCard = ({ status, error, authMessage, onRefresh }: SignInCardProps) => {
  const { t } = useLanguage();
  // Until there is a status, no sign-in counts as pending.
  const actions = useAccountActions(status?.loginPending ?? false, onRefresh);
  const savedAccounts = useSavedAccounts(status, actions.setMessage);
  const { busy, waiting } = actions;
  const recoveryFailure = status?.sessionRecoveryFailure;
  // A status that has not arrived counts as restoring, unless an error explains its absence. A
  // recovery failure ends this state even while recovery is still pending: with
  // sessionRecoveryPending true and the failure "storage" the result is false, so the user can
  // sign in anew.
  const restoring = !error && !recoveryFailure && (!status || status.sessionRecoveryPending);
  // Only one message is shown. Why the status could not be read comes first, then what the latest
  // action reported, then the earlier sign-in failure.
  const feedback = error || actions.message || authMessage;

  return (
    <main className={savedAccounts ? "sign-in-card" : "sign-in-card delayed-placeholder"}>
      <div className="sign-in-welcome">
        <AppLogo />
        <h1>{t("下一个想法，从这里开始", "Your next idea starts here")}</h1>
        <p>{t("登录后，打开属于你的画布。", "Sign in to open your workspace.")}</p>
      </div>
      {savedAccounts && savedAccounts.length > 0 && (
        <SavedAccounts accounts={savedAccounts} disabled={actions.occupied || restoring} onChoose={actions.switchTo} />
      )}
      <p className="sign-in-methods">
        <span>{t("Google 账号", "Google account")}</span>
        <span>{t("邮箱验证码", "Email code")}</span>
      </p>
      <BrowserButton actions={actions} restoring={restoring} available={status?.browserLoginAvailable === true} />
      {recoveryFailure && <RecoveryAlert failure={recoveryFailure} />}
      {waiting && !busy && (
        <button type="button" className="button" onClick={actions.cancelWait}>
          {t("取消等待登录", "Cancel sign-in wait")}
        </button>
      )}
      <p className="sign-in-caption">
        {waiting
          ? t("在浏览器完成登录后，将自动回到这里。", "Finish signing in in your browser to return here.")
          : t("在浏览器中安全登录，无需设置密码。", "Sign in securely in your browser. No password to create.")}
      </p>
      {status?.browserLoginAvailable === false && !restoring && (
        <p className="sign-in-note" role="alert" data-tone="amber">
          {t(
            "此版本尚未配置网页登录，请检查应用登录配置。",
            "Browser sign-in is not configured for this build. Check the app’s sign-in configuration.",
          )}
        </p>
      )}
      {feedback && (
        <>
          <p className="sign-in-note" role="status">
            {translateError(feedback)}
          </p>
          <UpdateHintButton error={feedback} />
        </>
      )}
      {(error || waiting || status?.sessionRecoveryPending) && (
        <button type="button" className="button button-line" onClick={() => onRefresh()}>
          {t("重新检查登录状态", "Check sign-in status again")}
        </button>
      )}
      <p className="sign-in-caption sign-in-ready">
        {t("你的画布，在登录后呈现", "Your workspace appears after sign-in")}
      </p>
    </main>
  );
};

/** Those that are signed in on this device but not on screen; null until they have been read. */
const useSavedAccounts = (status: AuthStatus | null, onFailure: (message: string) => void) => {
  // null and an empty list differ: null gives the card its delayed-placeholder class, while an
  // empty list only leaves out the section of saved accounts. A first read that fails leaves null.
  const [accounts, setAccounts] = useState<readonly AccountSummary[] | null>(null);
  // Reaches the latest onFailure without making it a dependency; otherwise a new callback could
  // start another read.
  const fail = useEffectEvent((error: unknown) => onFailure(messageOf(error)));
  // biome-ignore lint/correctness/useExhaustiveDependencies: these two tell when the list may have changed
  useEffect(() => {
    // Belongs to one run of the effect. Once the dependencies change or the card goes away, the
    // answer of that run is ignored, so a slow old read cannot overwrite a newer list or report
    // its failure.
    let wanted = true;
    api.auth.accounts().then(
      (all) => wanted && setAccounts(all.filter(({ active }) => !active)),
      (error) => wanted && fail(error),
    );
    return () => {
      wanted = false;
    };
  }, [status?.loggedIn, status?.sessionRecoveryPending]);
  return accounts;
};

interface SavedAccountsProps {
  readonly accounts: readonly AccountSummary[];
  readonly disabled: boolean;
  readonly onChoose: (userId: string) => void;
}

/**
 * Rendered only for a list with entries, so its two captions do not appear without an account
 * between them. An account without an email gets a general label instead.
 */
const SavedAccounts = ({ accounts, disabled, onChoose }: SavedAccountsProps) => {
  const { t } = useLanguage();
  return (
    <>
      <p className="sign-in-or">{t("继续使用其他已登录账号", "Continue with another signed-in account")}</p>
      {accounts.map(({ userId, email }) => (
        <button
          key={userId}
          type="button"
          className="button button-line saved-account"
          disabled={disabled}
          onClick={() => onChoose(userId)}
        >
          <AccountAvatar userId={userId} email={email} />
          <span className="one-line">{email || t("已保存的账号", "Saved account")}</span>
          <ActionIcon kind="right" />
        </button>
      ))}
      <p className="sign-in-or">{t("或登录另一个账号", "Or sign in to another account")}</p>
    </>
  );
};

interface BrowserButtonProps {
  readonly actions: AccountActions;
  readonly restoring: boolean;
  /**
   * False also while there is no status, because the caller compares with true.
   */
  readonly available: boolean;
}

const BrowserButton = ({ actions, restoring, available }: BrowserButtonProps) => {
  const { t } = useLanguage();
  // Sets the text, the busy mark and the line in place of the icon. Being unavailable disables the
  // button as well but is not under way, so the normal label stays.
  const underWay = restoring || actions.occupied;
  const disabled = useKeptDisabled(underWay || !available);
  // Called only while something is under way. Restoring outranks an action, and whatever is not a
  // switch reads as signing in, including the wait for the browser.
  const whatIsUnderWay = (): string => {
    if (restoring) return t("正在恢复登录…", "Restoring sign-in…");
    return actions.busy === "switch" ? t("正在打开账号…", "Opening account…") : t("正在登录…", "Signing in…");
  };
  return (
    <button
      type="button"
      className="button button-accent login-primary"
      aria-busy={underWay}
      onClick={() => actions.signInThroughBrowser("sign-in")}
      {...disabled}
    >
      {underWay ? whatIsUnderWay() : t("登录 / 注册", "Sign in / Sign up")}
      {underWay ? <span className="ferry-line" /> : <ActionIcon kind="external" />}
    </button>
  );
};

/**
 * Only "storage" points to the system keyring; any other failure gets the advice about the
 * connection.
 */
const RecoveryAlert = ({ failure }: { readonly failure: NonNullable<AuthStatus["sessionRecoveryFailure"]> }) => {
  const { t } = useLanguage();
  return (
    <p className="sign-in-note" role="alert" data-tone="amber">
      {failure === "storage"
        ? t(
            "无法读取或保存安全登录凭据。请解锁系统密钥环后重试，也可以重新登录。原有数据未删除。",
            "Could not read or save secure sign-in credentials. Unlock your system keyring and retry, or sign in again. Your data has been retained.",
          )
        : t(
            "暂时无法刷新登录凭据。请检查网络后重试，或重新登录。原有数据未删除。",
            "Could not refresh your sign-in credentials. Check your connection and retry, or sign in again. Your data has been retained.",
          )}
    </p>
  );
};
