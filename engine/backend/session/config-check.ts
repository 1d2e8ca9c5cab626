import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import { decodeJwtPayload } from "./session-record.ts";

const secretKeyStart = "sb_secret_";
const publishableKeyStart = "sb_publishable_";

/** Refuses a build whose backend address or public key must not be on a phone. */
export const assertMobileBackendConfig = (baseUrl = backendBaseUrl, anonKey = backendAnonKey): void => {
  const failure = addressFailure(baseUrl) ?? keyFailure(anonKey.trim());
  if (failure) throw new Error(failure);
};

const addressFailure = (baseUrl: string): string | null => {
  const address = parseUrl(baseUrl);
  if (!address) return "移动端云同步地址无效";
  return address.protocol === "https:" ? null : "移动端云同步只允许使用 HTTPS Supabase 地址";
};

const keyFailure = (key: string): string | null => {
  if (key.startsWith(secretKeyStart)) return "移动安装包中禁止使用 Supabase secret 密钥";
  if (key.startsWith(publishableKeyStart)) {
    return key === publishableKeyStart ? "移动端 Supabase publishable key 格式无效" : null;
  }
  const claims = key.split(".").length === 3 ? decodeJwtPayload(key) : null;
  if (!claims) return "移动端 Supabase anon key 格式无效";
  return claims.role === "service_role" ? "移动安装包中禁止使用 Supabase service_role 密钥" : null;
};
