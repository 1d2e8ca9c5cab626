import { languageOfRequest } from "#emulators/network/request-language.ts";
import { backendAnonKey, directBackendUrl, oauthClientId } from "#engine/shared/build-settings.ts";
import type { Caller, Claims, Database } from "../backend-types.ts";
import { type Account, type AccountStore, createAccountStore, type Session } from "./accounts.ts";
import { createSignIn, type SignIn } from "./sign-in.ts";
import { createTokenSigner } from "./signed-tokens.ts";
import { legacyToken, oauthToken, type TokenResponse } from "./token-requests.ts";

/** Accounts, sign-in and tokens of the emulated backend. */
export interface AuthService {
  /** Handles requests below "/auth/v1". */
  handle(request: Request, path: string): Promise<Response>;
  /** Who sends this request; null when the bearer token is missing, expired or not ours. */
  authenticate(request: Request): Caller | null;
  /** The same for a token that comes by another way than the header. */
  callerOf(token: string): Caller | null;
  readonly signIn: SignIn;

  /** How long new access tokens live; an hour at first. */
  tokenLifeSeconds: number;
  readonly accounts: Pick<AccountStore, "list" | "create">;
  /** A session without the browser, as of a device that signed in earlier: "legacy" by an old version of the app. */
  openSession(account: Account, kind?: "browser" | "legacy"): Promise<TokenResponse>;
  /** For another emulator that works for this account, which thereby does not count as signed in anew. */
  accessTokenFor(account: Pick<Account, "id" | "email">): string;
  /** From now on the account's access tokens count as expired; refresh tokens still work. */
  expireTokens(account: Pick<Account, "id">): void;
  /** The account is signed out everywhere. */
  endSessions(account: Pick<Account, "id">): Promise<void>;
}

export const createAuth = (database: Database, secret: Uint8Array): AuthService => {
  const accounts = createAccountStore(database);
  const signIn = createSignIn(accounts);
  const signer = createTokenSigner(secret, "access");
  /** Access tokens are numbered, so that all of an account up to one can be called in. */
  let lastNumber = 0;
  const expiredUpTo = new Map<string, number>();

  const signToken = ({ id, email }: Pick<Account, "id" | "email">, more: Claims): string => {
    lastNumber = Math.max(lastNumber + 1, Date.now());
    const claims = {
      iss: `${directBackendUrl}/auth/v1`,
      aud: "authenticated",
      role: "authenticated",
      sub: id,
      email,
      jti: String(lastNumber),
      ...more,
    };
    return signer.sign(claims, service.tokenLifeSeconds);
  };

  const issue = ({ session, refreshToken }: { session: Session; refreshToken: string }): TokenResponse => {
    const { account, clientId, id } = session;
    return {
      access_token: signToken(account, { session_id: id, ...(clientId && { client_id: clientId }) }),
      token_type: "bearer",
      expires_in: service.tokenLifeSeconds,
      refresh_token: refreshToken,
    };
  };

  const service: AuthService = {
    handle: async (request, path) => {
      const { pathname, searchParams } = new URL(path, directBackendUrl);
      switch (`${request.method} ${pathname}`) {
        case "GET /health":
          return Response.json({ name: "GoTrue", version: "emulated", description: "Accounts on this machine" });
        case "GET /oauth/authorize":
        case "POST /oauth/authorize":
          return await signIn.handle(request, searchParams, { language: languageOfRequest(request), mode: "sign-in" });
        case "POST /oauth/token":
          return await oauthToken(request, accounts, signIn, issue);
        case "POST /token":
          if (searchParams.get("grant_type") !== "refresh_token") return notHere(request);
          return await legacyToken(request, accounts, issue);
        default:
          return notHere(request);
      }
    },

    authenticate: (request) => {
      const [, token] = /^Bearer\s+(\S+)\s*$/i.exec(request.headers.get("authorization") ?? "") ?? [];
      return token === undefined ? null : service.callerOf(token);
    },

    callerOf: (token) => {
      if (token === backendAnonKey) return { role: "anon" };
      const claims = signer.verify(token);
      if (!claims) return null;
      const userId = String(claims.sub);
      if (Number(claims.jti) <= (expiredUpTo.get(userId) ?? 0)) return null;
      return { role: "authenticated", userId, email: String(claims.email), claims };
    },

    signIn,
    tokenLifeSeconds: 3_600,
    accounts,
    openSession: async (account, kind = "browser") =>
      issue(await accounts.openSession(account, kind === "browser" ? oauthClientId : null)),
    accessTokenFor: (account) => signToken(account, {}),
    expireTokens: ({ id }) => {
      lastNumber = Math.max(lastNumber, Date.now());
      expiredUpTo.set(id, lastNumber);
    },
    endSessions: async ({ id }) => {
      service.expireTokens({ id });
      await accounts.endSessions(id);
    },
  };
  return service;
};

const notHere = ({ method }: Request): Response =>
  Response.json({ code: 404, error_code: "not_found", msg: `No ${method} here` }, { status: 404 });
