import type { AccountSummary } from "#engine/backend/session/session-manager.ts";
import { accountColor, accountColorStyle } from "#engine/shared/account-identity.ts";

/** The first letter of the address, in the colour that the account has on every device. */
export const AccountAvatar = ({ userId, email }: Pick<AccountSummary, "userId" | "email">) => {
  const [initial = "M"] = email ?? "";
  return (
    <span className="avatar" style={accountColorStyle(accountColor(userId))} aria-hidden="true">
      <span>{initial.toUpperCase()}</span>
    </span>
  );
};
