import type { FailureTable } from "#engine/shared/failures.ts";

/** Signing in and out, switching accounts, and whose the data on this device are. */
export const accountFailures = {
  backendAddressInvalid: ["移动端云同步地址无效", "The address for cloud sync is not valid"],
  backendAddressInsecure: [
    "移动端云同步只允许使用 HTTPS Supabase 地址",
    "Cloud sync needs a Supabase address that begins with https://",
  ],
  secretKeyInApp: ["移动安装包中禁止使用 Supabase secret 密钥", "A Supabase secret key must not be in a phone app"],
  serviceKeyInApp: [
    "移动安装包中禁止使用 Supabase service_role 密钥",
    "A Supabase service_role key must not be in a phone app",
  ],
  publishableKeyInvalid: ["移动端 Supabase publishable key 格式无效", "The Supabase publishable key is not valid"],
  anonKeyInvalid: ["移动端 Supabase anon key 格式无效", "The Supabase anon key is not valid"],

  configurationUnfit: ["账号与云同步配置不可用", "This build cannot use accounts and cloud sync"],
  localDataUsable: ["本地数据仍可正常使用", "your data on this device can still be used"],
  loginStateUnreadable: ["登录回调状态暂时无法读取", "The state of your sign-in cannot be read at the moment"],
  loginKept: ["登录请求已保留，请重试", "your sign-in request was kept, so try again"],
  sessionNotRestored: ["账号会话暂时无法恢复", "Your account could not be restored yet"],
  credentialsKeptAndRetried: [
    "登录凭据已保留，将自动重试",
    "your sign-in is kept, and this will be tried again automatically",
  ],
  willRetry: ["稍后将自动重试", "this will be tried again automatically"],

  sessionNotRestoredAtStart: [
    "账号会话暂时无法恢复，已保留本机登录凭据",
    "Your account could not be restored yet. Your sign-in is kept",
  ],
  syncNotStarted: ["账号已恢复，但同步暂时无法启动", "Your account is back, but sync cannot start yet"],
  sessionNotReread: ["登录会话暂时无法复读，凭据已保留", "Your new session cannot be read yet. Your sign-in is kept"],
  dataNotBound: [
    "本机数据账号绑定暂时无法完成，登录凭据已保留",
    "The data on this device could not be linked to your account yet. Your sign-in is kept",
  ],
  loginWithoutSession: ["登录未建立有效会话，请重试", "Signing in did not open a session. Try again."],
  accountMismatch: [
    "当前登录账号与本机数据不匹配，已取消登录",
    "The data on this device belong to another account, so you were not signed in",
  ],
  credentialsNotCleared: ["但登录凭据清理失败", "the sign-in could not be removed from this device either"],
  signOutFailed: ["退出账号时清理安全会话失败", "You could not be signed out safely"],
  loginCallbackFailed: ["登录回调处理失败", "Your sign-in could not be completed"],
  accountOperationFailed: ["账号操作失败", "The account could not be changed"],
  loginResultUnreadable: ["读取登录结果失败", "The result of your sign-in could not be read"],
  logoutProbeNotWritten: [
    "Android 安全存储未能写入登出校验数据",
    "The phone’s secure storage does not keep what is written to it",
  ],
  logoutProbeNotRemoved: [
    "Android 安全存储未能清除登出校验数据",
    "The phone’s secure storage does not remove what is deleted from it",
  ],
  signInForBuiltInModels: ["使用内置模型前请先登录 Mossferry 账号", "Sign in to Mossferry to use the built-in models."],

  accountIdInvalid: ["登录账号标识无效", "The account has no valid ID"],
  boundToOtherAccount: [
    "本机数据已绑定另一个账号。为防止记录和 API Key 上传错账号，请使用原账号登录",
    "The data on this device belong to another account. Sign in with that one, so that no records or API keys go to the wrong account.",
  ],
  keysOfOtherAccount: [
    "本机 API Key 已绑定其他账号，不能重新归属",
    "The API keys on this device belong to another account and cannot change hands",
  ],
  keyOfOtherEndpoint: [
    "本机 API Key 与 Provider 端点不一致，请先重新填写或清除 Key",
    "An API key on this device was saved for another address of its provider. Enter it again or remove it first.",
  ],
  keysNotReady: [
    "本机 API Key 安全存储尚未就绪，请先重新填写或清除 Key",
    "An API key on this device cannot be read. Enter it again or remove it first.",
  ],
  syncedAsOtherAccount: [
    "同步账号与本机数据绑定不一致",
    "The data on this device belong to another account than the one that syncs",
  ],

  savedAccountMissing: ["Saved account not found; sign in again", "此设备上找不到该账号，请重新登录"],
  signOutFirst: ["Sign out of the active account first", "请先退出当前账号"],
  accountsNotSaved: ["Unable to save accounts securely", "无法安全保存账号"],
  sessionNotKept: [
    "OAuth session storage did not preserve the complete rotated session",
    "安全存储未能完整保存新的登录会话",
  ],
  sessionNotRemoved: ["OAuth session storage did not remove {key}", "安全存储未能清除 {key}"],
  tokenEndpointUnreachable: ["Unable to reach the OAuth token endpoint", "无法连接登录服务"],
  tokenAnswerInvalid: ["OAuth token endpoint returned an invalid response", "登录服务返回的内容无效"],
  refreshRefused: ["OAuth refresh failed with HTTP {status}", "登录会话刷新失败（HTTP {status}）"],
  refreshRejected: ["OAuth refresh rejected", "登录会话已失效，请重新登录"],
  tokenAnswerIncomplete: ["OAuth token response is incomplete", "登录服务返回的内容不完整"],
  clientIdMissing: ["OAuth refresh is missing its public client ID", "此版本缺少刷新登录所需的 OAuth Client ID"],
  anonKeyMissing: [
    "A Supabase anon key is required to refresh this legacy session",
    "刷新旧版登录会话需要 Supabase anon key",
  ],
  profileOfOtherAccount: ["Account profile ownership mismatch", "本机数据属于另一个账号"],
  profileInvalid: ["Invalid account profile", "账号数据标识无效"],
} as const satisfies FailureTable;
