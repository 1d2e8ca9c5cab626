import { accountFailures } from "#engine/language/failures/account-failures.ts";
import { getLanguage, pickLanguage } from "#engine/language/language-store.ts";
import type { SessionStore } from "#engine/platform/secure-store.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { oauthAuthorizeUrl, oauthRedirectUri, signInStartPageUrl } from "#engine/shared/build-settings.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { failureText } from "#engine/shared/failures.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import { pkceChallenge, randomBase64Url } from "./pkce.ts";
import type { SessionSnapshot } from "./session-manager.ts";
import { postTokenForm, refusalText, type TokenBackend } from "./token-request.ts";

/** How a step of the sign-in ended, with a message for the user. */
export interface AuthResult {
  readonly ok: boolean;
  readonly message: string;
  /** The page to open in the system browser. */
  readonly url?: string;
  readonly confirmLocalDataOwnership?: boolean;
  /** The link back into the app has not been used up, and may come again. */
  readonly isLinkKept?: true;
}

export interface BrowserLoginRequest {
  readonly confirmLocalDataOwnership?: boolean;
  readonly language?: Language;
  readonly mode?: "sign-in" | "add-account";
}

/** What the app must remember while the user is in the browser. The system may close it meanwhile. */
export interface PendingBrowserLogin {
  readonly verifier: string;
  readonly state: string;
  readonly expiresAt: number;
  readonly confirmLocalDataOwnership: boolean;
  readonly language: Language;
}

export interface BrowserLoginOptions {
  readonly store: SessionStore;
  readonly backend: TokenBackend;
  /** A plain browser cannot bring the user back to the app. */
  readonly native: boolean;
  readonly configurationError: string | null;
  /** Keeps the session that the backend sent. */
  readonly signIn: (tokens: PlainObject) => Promise<SessionSnapshot>;
}

const browserLoginStateKey = "auth_browser_login_state";
const browserLoginTtlMs = 600_000;

/** Sign-in in the system browser, which returns to the app with a code that only the app's own verifier makes useful. */
export class BrowserLogin {
  readonly #options: BrowserLoginOptions;
  #pending: PendingBrowserLogin | null = null;

  constructor(options: BrowserLoginOptions) {
    this.#options = options;
  }

  get isAvailable(): boolean {
    const { configurationError, native, backend } = this.#options;
    return !configurationError && native && backend.clientId !== "";
  }

  /** Whether the app waits for the user to come back. */
  async isPending(): Promise<boolean> {
    if (this.#pending && this.#pending.expiresAt <= this.#options.backend.now()) await this.clearPendingLogin();
    return this.#pending !== null;
  }

  /** Takes up a sign-in that began before the app was closed. */
  async loadPendingLogin(): Promise<void> {
    const text = await this.#options.store.getItem(browserLoginStateKey);
    this.#pending = parsePendingLogin(text, this.#options.backend.now());
    if (text && !this.#pending) await this.clearPendingLogin();
  }

  async clearPendingLogin(): Promise<void> {
    this.#pending = null;
    await attemptAction("清除登录请求", () => this.#options.store.removeItem(browserLoginStateKey));
  }

  /** Returns the page to open. Only the sign-in that began last can be completed. */
  async begin(request: BrowserLoginRequest = {}): Promise<AuthResult> {
    const { confirmLocalDataOwnership = false, language = "zh-CN", mode = "sign-in" } = request;
    const { backend } = this.#options;
    const obstacle = this.#obstacle(language);
    if (obstacle) return { ok: false, message: obstacle };
    const pending: PendingBrowserLogin = {
      verifier: randomBase64Url(),
      state: randomBase64Url(24),
      expiresAt: backend.now() + browserLoginTtlMs,
      confirmLocalDataOwnership,
      language,
    };
    // Whatever is left of an earlier one, be it unreadable, must not stand in the way.
    await this.clearPendingLogin();
    await this.#savePendingLogin(pending);
    const authorizeQuery = new URLSearchParams({
      response_type: "code",
      client_id: backend.clientId,
      redirect_uri: oauthRedirectUri,
      state: pending.state,
      code_challenge: await pkceChallenge(pending.verifier),
      code_challenge_method: "S256",
      scope: "email profile",
    });
    const startQuery = new URLSearchParams({
      lang: language,
      authorize_url: `${oauthAuthorizeUrl}?${authorizeQuery}`,
      mode,
    });
    const message = pickLanguage(language, "已在浏览器中打开登录页", "Sign-in page opened in your browser.");
    return { ok: true, message, url: `${signInStartPageUrl}?${startQuery}` };
  }

  /** Completes the sign-in with the link that led back to the app. Any link uses the pending sign-in up. */
  async complete(url: string): Promise<AuthResult> {
    const { configurationError, backend } = this.#options;
    try {
      if (!this.#pending) await this.loadPendingLogin();
    } catch (error) {
      const message = `${failureText(accountFailures.loginStateUnreadable)}：${messageOf(error)}；${failureText(accountFailures.loginKept)}`;
      return { ok: false, message, confirmLocalDataOwnership: false, isLinkKept: true };
    }
    const pending = this.#pending;
    const { language = getLanguage(), confirmLocalDataOwnership = false } = pending ?? {};
    if (configurationError) {
      const message = `${failureText(accountFailures.configurationUnfit)}：${configurationError}`;
      return { ok: false, message, confirmLocalDataOwnership };
    }
    await this.clearPendingLogin();
    const text: Wording = (chinese, english) => pickLanguage(language, chinese, english);
    try {
      const proof = readCallback(url, pending, backend.now(), text);
      await this.#keep(await this.#exchange(proof, text), text);
      return { ok: true, message: text("登录成功", "Signed in successfully."), confirmLocalDataOwnership };
    } catch (error) {
      return { ok: false, message: messageOf(error), confirmLocalDataOwnership };
    }
  }

  async #savePendingLogin(pending: PendingBrowserLogin): Promise<void> {
    await this.#options.store.setItem(browserLoginStateKey, JSON.stringify(pending));
    this.#pending = pending;
  }

  #obstacle(language: Language): string | null {
    const { configurationError, native, backend } = this.#options;
    const text: Wording = (chinese, english) => pickLanguage(language, chinese, english);
    if (configurationError) {
      return text(
        `账号与云同步配置不可用：${configurationError}`,
        `Account and cloud sync configuration is unavailable: ${configurationError}`,
      );
    }
    if (!native) {
      return text(
        "网页登录需要在安装后的移动应用中使用",
        "Browser sign-in is available only in the installed mobile app.",
      );
    }
    if (!backend.clientId) {
      return text("网页登录尚未配置 OAuth Client ID", "Browser sign-in is missing its OAuth Client ID configuration.");
    }
    return null;
  }

  async #exchange({ code, verifier }: LoginProof, text: Wording): Promise<PlainObject> {
    const { backend } = this.#options;
    const { ok, status, body } = await postTokenForm(backend, {
      grant_type: "authorization_code",
      code,
      client_id: backend.clientId,
      redirect_uri: oauthRedirectUri,
      code_verifier: verifier,
    }).catch(() => {
      throw new Error(
        text(
          "无法连接登录服务，请检查网络后重试",
          "Unable to reach the sign-in service. Check your network and try again.",
        ),
      );
    });
    if (ok && body?.access_token && body.refresh_token) return body;
    const detail = (body && refusalText(body, [code, verifier])) ?? status;
    throw new Error(text(`登录授权码交换失败：${detail}`, `Authorization code exchange failed: ${detail}`));
  }

  async #keep(tokens: PlainObject, text: Wording): Promise<void> {
    const { userId } = await this.#options.signIn(tokens).catch((error) => {
      const detail = messageOf(error);
      throw new Error(
        text(`登录凭据保存失败：${detail}，请重试`, `Unable to save sign-in credentials: ${detail}. Try again.`),
      );
    });
    if (userId) return;
    throw new Error(
      text("无法建立本机会话：用户信息缺失", "Unable to establish a local session: user information is missing."),
    );
  }
}

type Wording = (chinese: string, english: string) => string;

interface LoginProof {
  readonly code: string;
  readonly verifier: string;
}

/** What the link and the pending sign-in prove together. Fails with the reason for the user when they do not match. */
const readCallback = (url: string, pending: PendingBrowserLogin | null, now: number, text: Wording): LoginProof => {
  const link = parseUrl(url);
  if (!link) throw new Error(text("无效的登录回调", "Invalid sign-in callback."));
  // Web views differ in how they take such an address apart; both sides must go through the same one.
  const own = new URL(oauthRedirectUri);
  if (link.protocol !== own.protocol || link.host !== own.host || link.pathname !== own.pathname) {
    throw new Error(text("登录链接与当前应用不匹配", "This sign-in link does not match the current app."));
  }
  if (!pending || pending.expiresAt <= now) {
    throw new Error(
      text(
        "登录请求已经失效，请回到应用重新登录",
        "This sign-in request has expired. Return to the app and sign in again.",
      ),
    );
  }
  const query = link.searchParams;
  if (query.get("state") !== pending.state) {
    throw new Error(
      text(
        "登录安全校验失败，请回到应用重新登录",
        "Sign-in security verification failed. Return to the app and try again.",
      ),
    );
  }
  const refusal = query.get("error_description") || query.get("error");
  if (refusal) throw new Error(text(`登录未完成：${refusal}`, `Sign-in was not completed: ${refusal}`));
  const code = query.get("code");
  if (!code) {
    throw new Error(
      text("登录回调缺少一次性授权码", "The sign-in callback is missing its one-time authorization code."),
    );
  }
  return { code, verifier: pending.verifier };
};

const parsePendingLogin = (text: string | null, now: number): PendingBrowserLogin | null => {
  const { verifier, state, expiresAt, confirmLocalDataOwnership, language } = plainObjectFrom(text) ?? {};
  const isUsable =
    typeof verifier === "string" &&
    typeof state === "string" &&
    typeof expiresAt === "number" &&
    expiresAt > now &&
    typeof confirmLocalDataOwnership === "boolean";
  if (!isUsable) return null;
  return { verifier, state, expiresAt, confirmLocalDataOwnership, language: language === "en" ? "en" : "zh-CN" };
};
