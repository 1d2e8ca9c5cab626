import { createHash, randomBytes } from "node:crypto";
import { pickLanguage } from "#engine/language/language-store.ts";
import { invalidLinkPage } from "../site/invalid-link-page.ts";
import type { Account, AccountStore } from "./accounts.ts";
import { type AuthorizeRequest, callbackUrl, readAuthorizeRequest } from "./authorize-request.ts";
import { choicePage, type SignInView } from "./choice-page.ts";

const codeLifeMs = 5 * 60_000;

/** The half of the sign-in that happens in the browser: a person chooses an account and returns to the app with a code. */
export interface SignIn {
  /**
   * Shows the choice, and takes it: the page sends the choice to its own address. So it works wherever it is shown,
   * at the authorize endpoint as on the product's site.
   */
  readonly handle: (request: Request, authorizeQuery: URLSearchParams, view: SignInView) => Promise<Response>;
  /** Who agreed, once for each code, and only for the client that asked and still holds its verifier. */
  readonly redeem: (code: string, client: CodeHolder) => Account | null;
}

export interface CodeHolder extends Pick<AuthorizeRequest, "clientId" | "redirectUri"> {
  readonly verifier: string;
}

export const createSignIn = (accounts: AccountStore): SignIn => {
  const codes = new Map<string, { account: Account; request: AuthorizeRequest; until: number }>();
  const newcomers = new Map<string, Promise<Account>>();

  const chosenAccount = async (choice: string, { challenge }: AuthorizeRequest): Promise<Account | undefined> => {
    if (choice !== "new") return (await accounts.list()).find(({ id }) => id === choice);
    // A quick finger presses twice and still means one account.
    const newcomer = newcomers.get(challenge) ?? accounts.create();
    newcomers.set(challenge, newcomer);
    return newcomer;
  };

  return {
    handle: async (request, authorizeQuery, view) => {
      const asked = readAuthorizeRequest(authorizeQuery);
      if (!asked) return invalidLinkPage(view.language);
      if ("returnTo" in asked) return leaveFor(asked.returnTo);
      const choice = request.method === "POST" ? new URLSearchParams(await request.text()).get("account") : null;
      if (choice === "none") {
        const error_description = pickLanguage(view.language, "你选择了暂不登录", "You chose not to sign in now");
        return leaveFor(callbackUrl(asked, { error: "access_denied", error_description }));
      }
      const account = choice === null ? null : await chosenAccount(choice, asked);
      if (!account) return choicePage(await accounts.list(), view);
      const code = randomBytes(24).toString("base64url");
      codes.set(code, { account, request: asked, until: Date.now() + codeLifeMs });
      return leaveFor(callbackUrl(asked, { code }));
    },

    redeem: (code, { clientId, redirectUri, verifier }) => {
      const agreed = codes.get(code);
      codes.delete(code);
      if (!agreed || agreed.until <= Date.now()) return null;
      const { request, account } = agreed;
      const isClient = request.clientId === clientId && request.redirectUri === redirectUri;
      return isClient && request.challenge === challengeOf(verifier) ? account : null;
    },
  };
};

const challengeOf = (verifier: string): string => createHash("sha256").update(verifier).digest("base64url");

const leaveFor = (url: string): Response => new Response(null, { status: 303, headers: { location: url } });
