/*
 * Answers requests for tokens in two forms that share the account store and the issuing function
 * they are given. The OAuth form either redeems a browser's code into a new session or renews a
 * session by its refresh token; the legacy form reads JSON and only renews. Both take a string
 * from the store as a refusal and answer it with a 400, each in its own error shape.
 */
import type { AccountStore, Session } from "./accounts.ts";
import type { SignIn } from "./sign-in.ts";

export interface TokenResponse {
  readonly access_token: string;
  readonly token_type: "bearer";
  readonly expires_in: number;
  readonly refresh_token: string;
}

export type IssueTokens = (opened: { session: Session; refreshToken: string }) => TokenResponse;

/** Sessions that came through the browser: a code with its verifier, or a refresh token, as a form. */
export const oauthToken = async (
  request: Request,
  accounts: AccountStore,
  signIn: SignIn,
  issue: IssueTokens,
): Promise<Response> => {
  const form = new URLSearchParams(await request.text());
  // A missing field reads as an empty string, so a form without grant_type ends in the default
  // case.
  const field = (name: string): string => form.get(name) ?? "";
  const clientId = field("client_id");
  switch (field("grant_type")) {
    case "authorization_code": {
      const account = signIn.redeem(field("code"), {
        clientId,
        redirectUri: field("redirect_uri"),
        verifier: field("code_verifier"),
      });
      if (!account) return invalidGrant("The code is unknown, used or expired, or does not fit its verifier");
      return Response.json(issue(await accounts.openSession(account, clientId)));
    }
    case "refresh_token": {
      const renewed = await accounts.renew(field("refresh_token"), clientId);
      return typeof renewed === "string" ? invalidGrant(refusalTexts[renewed]) : Response.json(issue(renewed));
    }
    default:
      return Response.json({ error: "unsupported_grant_type" }, { status: 400 });
  }
};

/** Sessions of earlier versions of the app: a refresh token as JSON. */
export const legacyToken = async (request: Request, accounts: AccountStore, issue: IssueTokens): Promise<Response> => {
  // A body that is not JSON becomes null and ends as a validation error instead of a rejected
  // promise.
  const body: unknown = await request.json().catch(() => null);
  const token = typeof body === "object" && body !== null && "refresh_token" in body ? body.refresh_token : null;
  if (typeof token !== "string" || !token) return legacyError("validation_failed", "A refresh token is needed");
  // This form carries no client id, so null stands where the OAuth form passes one.
  const renewed = await accounts.renew(token, null);
  if (typeof renewed === "string") {
    const code = renewed === "used" ? "refresh_token_already_used" : "refresh_token_not_found";
    return legacyError(code, `Invalid Refresh Token: ${refusalTexts[renewed]}`);
  }
  const tokens = issue(renewed);
  const { id, email } = renewed.session.account;
  // expires_at counts whole seconds: at 1,700,000,000,900 ms, an expires_in of 3,600 gives
  // 1,700,003,600.
  return Response.json({
    ...tokens,
    expires_at: Math.floor(Date.now() / 1_000) + tokens.expires_in,
    user: { id, email },
  });
};

/**
 * The keys are the reasons that renew returns, so a further reason needs a text here for both
 * handlers.
 */
const refusalTexts = { unknown: "Refresh Token Not Found", used: "Already Used" } as const;

const invalidGrant = (error_description: string): Response =>
  Response.json({ error: "invalid_grant", error_description }, { status: 400 });

const legacyError = (error_code: string, msg: string): Response =>
  Response.json({ code: 400, error_code, msg }, { status: 400 });
