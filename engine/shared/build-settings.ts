/**
 * Everything that differs between builds, in one place. A build takes each value from the environment variable named
 * beside it; the defaults lead to hosts on a reserved test domain, which the emulated phone's network answers.
 */

const environment: Readonly<Record<string, string | undefined>> =
  (import.meta.env as Record<string, string | undefined> | undefined) ??
  (globalThis as { process?: { env: Record<string, string | undefined> } }).process?.env ??
  {};

const setting = (name: string, otherwise: string): string => environment[name]?.trim() || otherwise;

/** The version reported to the backend and shown where no native build reports its own. */
export const clientVersion = setting("MOSSFERRY_VERSION", "0.5.11");

/** Sent with every request to the backend's model proxy, which may refuse an old version. */
export const clientHeaders = {
  "x-mossferry-client": "2026-09-budget-v1",
  "x-mossferry-version": clientVersion,
} as const;

/** The backend behind the sign-in front end's proxy: HTTPS, path "/supabase". */
export const gatewayBackendUrl = setting("MOSSFERRY_GATEWAY_URL", "https://gateway.mossferry.test/supabase");
/** The backend project's own address: HTTPS, no path; the first label is the project reference. */
export const directBackendUrl = setting("MOSSFERRY_DIRECT_URL", "https://harbour.mossferry.test");
/** An optional third route, HTTPS with the path "/supabase"; empty for none. */
export const regionalRelayUrl = setting("MOSSFERRY_RELAY_URL", "");
export const backendBaseUrl = gatewayBackendUrl;
/** The backend's public key. It identifies the app, not a person, and ships with every build. */
export const backendAnonKey = setting("MOSSFERRY_PUBLIC_KEY", "sb_publishable_mossferry-on-this-machine");

/** Placeholders that keep the app usable offline when the backend settings above are unfit for a phone. */
export const offlineBackendUrl = setting("MOSSFERRY_OFFLINE_URL", "https://offline.invalid");
export const offlineBackendKey = setting("MOSSFERRY_OFFLINE_KEY", "gmtimobjs-wrgrbkk");

export const oauthClientId = setting("MOSSFERRY_OAUTH_CLIENT_ID", "5b1f0c6e-8c8e-4b0e-9d43-3f0b7a2c9d11");
/** The native project registers this scheme, so it is no setting. */
export const oauthRedirectUri = "mossferry://auth/callback";
export const oauthAuthorizeUrl = `${backendBaseUrl.replace(/\/+$/, "")}/auth/v1/oauth/authorize`;

/** The product's web site: sign-in start page, release feed, release pages. */
export const siteUrl = setting("MOSSFERRY_SITE_URL", "https://www.mossferry.test");
export const signInStartPageUrl = `${siteUrl}/start`;
/** How the app introduces itself to other people's services, with an address if the build has a real one. */
export const ownUserAgent = `Mossferry/${clientVersion} ${setting("MOSSFERRY_SITE_URL", "") && `(${siteUrl})`}`.trim();

/** The path of the release repository on GitHub, with a slash at each end. */
export const releaseRepositoryPath = setting("MOSSFERRY_RELEASE_REPOSITORY", "/mossferry/mossferry/");

/** Where pictures for answers are searched, and the site that the credit line names. */
export const openverseApiHost = setting("MOSSFERRY_OPENVERSE_API_HOST", "api.openverse.org");
export const openverseSiteUrl = setting("MOSSFERRY_OPENVERSE_SITE_URL", "https://openverse.org/");
/** Where pictures for answers come from: their pages, the files themselves, and the files scaled down. */
export const commonsHost = setting("MOSSFERRY_COMMONS_HOST", "commons.wikimedia.org");
export const wikimediaUploadHost = setting("MOSSFERRY_WIKIMEDIA_UPLOAD_HOST", "upload.wikimedia.org");
export const wikimediaThumbHost = setting("MOSSFERRY_WIKIMEDIA_THUMB_HOST", "thumb.wikimedia.org");

/** Papers; the site also answers under this name with "www." before it. */
export const arxivHost = setting("MOSSFERRY_ARXIV_HOST", "arxiv.org");

/** The services whose public repositories can be read: the hosts of their pages, their API and their archives. */
export const repositoryHosts = {
  github: {
    web: setting("MOSSFERRY_GITHUB_HOST", "github.com"),
    api: setting("MOSSFERRY_GITHUB_API_HOST", "api.github.com"),
    archives: setting("MOSSFERRY_GITHUB_ARCHIVE_HOST", "codeload.github.com"),
  },
  gitlab: { web: setting("MOSSFERRY_GITLAB_HOST", "gitlab.com") },
  bitbucket: {
    web: setting("MOSSFERRY_BITBUCKET_HOST", "bitbucket.org"),
    api: setting("MOSSFERRY_BITBUCKET_API_HOST", "api.bitbucket.org"),
  },
  gitee: { web: setting("MOSSFERRY_GITEE_HOST", "gitee.com") },
  codeberg: { web: setting("MOSSFERRY_CODEBERG_HOST", "codeberg.org") },
} as const;

/** Speech to text with the user's own keys. */
export const openAiApiOrigin = setting("MOSSFERRY_OPENAI_API_ORIGIN", "https://api.openai.com");
export const openAiRealtimeHost = setting("MOSSFERRY_OPENAI_REALTIME_HOST", "api.openai.com");
export const mistralApiOrigin = setting("MOSSFERRY_MISTRAL_API_ORIGIN", "https://api.mistral.ai");

/** A provider of the user's own at one of these domains or below speaks the dialect of Volcengine Ark. */
export const arkApiDomains = [
  setting("MOSSFERRY_ARK_DOMAIN", "volces.com"),
  setting("MOSSFERRY_ARK_OVERSEAS_DOMAIN", "bytepluses.com"),
] as const;

/** Pages that the app opens in the system browser. */
export const claudeUsagePageUrl = setting("MOSSFERRY_CLAUDE_USAGE_URL", "https://claude.ai/settings/usage");
export const claudeDocsHost = setting("MOSSFERRY_CLAUDE_DOCS_HOST", "code.claude.com");
export const codexDocsHost = setting("MOSSFERRY_CODEX_DOCS_HOST", "developers.openai.com");
export const browserExtensionUrl = setting("MOSSFERRY_BROWSER_EXTENSION_URL", "https://chromewebstore.google.com/");

/**
 * The ids of the providers that every account has built in. Settings that name them are synced, so every edition of
 * the app that shares an account must be built with the same ones.
 */
export const builtInProviderUuids = {
  deepseek: setting("MOSSFERRY_DEEPSEEK_PROVIDER_ID", "531a76e2-3d22-4e7e-b4d1-841a6ce3152b"),
  zhipu: setting("MOSSFERRY_ZHIPU_PROVIDER_ID", "56e2b81f-e52d-4877-b1be-51f7f46940fd"),
  kimi: setting("MOSSFERRY_KIMI_PROVIDER_ID", "c770a85f-d33b-47f3-888a-cc8a2b347bfb"),
  qwen: setting("MOSSFERRY_QWEN_PROVIDER_ID", "749268b9-49f4-4012-a241-76528a64e8b3"),
  minimax: setting("MOSSFERRY_MINIMAX_PROVIDER_ID", "cc4ccc63-9387-4bf5-9184-b9f64290823b"),
  xai: setting("MOSSFERRY_XAI_PROVIDER_ID", "60644f6f-8e01-498d-a419-e4052027cc9b"),
  doubao: setting("MOSSFERRY_DOUBAO_PROVIDER_ID", "dcc06f85-3fe6-4061-aed8-3cad2dd26f84"),
  baichuan: setting("MOSSFERRY_BAICHUAN_PROVIDER_ID", "31a15b26-138b-43ae-bdf8-8ffacd705ccd"),
  yi: setting("MOSSFERRY_YI_PROVIDER_ID", "6eb68ec5-ed8c-4155-99f5-40478c00b66b"),
  otherArk: setting("MOSSFERRY_OTHER_ARK_PROVIDER_ID", "e39d9b57-3ae8-4def-8504-ddc19891ef8d"),
  openai: setting("MOSSFERRY_OPENAI_PROVIDER_ID", "7050ae6e-fac4-4780-a473-8df9b28d1be3"),
  claude: setting("MOSSFERRY_CLAUDE_PROVIDER_ID", "39e5c31f-b3d1-4606-aa79-d3dcd173caaf"),
  gemini: setting("MOSSFERRY_GEMINI_PROVIDER_ID", "2a928780-39f1-462e-9a99-f653c2fdfcc7"),
  /** A provider of earlier builds: no longer offered, and still never the user's own. */
  legacy: setting("MOSSFERRY_LEGACY_PROVIDER_ID", "2603a4dd-cb6b-4b70-83c9-0a7902a5c859"),
} as const;
