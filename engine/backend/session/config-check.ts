/*
 * Decides whether an address and a public key may ship in the app, and throws the first failure
 * found. The address is judged before the key, so a pair that is wrong in both reports the address
 * alone.
 */
import { accountFailures } from "#engine/language/failures/account-failures.ts";
import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";
import { failureText } from "#engine/shared/failures.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import { decodeJwtPayload } from "./session-record.ts";

const secretKeyStart = "sb_secret_";
const publishableKeyStart = "sb_publishable_";

/** Refuses a build whose backend address or public key must not be on a phone. */
export const assertMobileBackendConfig = (baseUrl = backendBaseUrl, anonKey = backendAnonKey): void => {
  // Trimming serves the check alone: a key with blanks around it passes, but the caller's value
  // stays as it was.
  const failure = addressFailure(baseUrl) ?? keyFailure(anonKey.trim());
  if (failure) throw new Error(failure);
};

const addressFailure = (baseUrl: string): string | null => {
  const address = parseUrl(baseUrl);
  if (!address) return failureText(accountFailures.backendAddressInvalid);
  return address.protocol === "https:" ? null : failureText(accountFailures.backendAddressInsecure);
};

const keyFailure = (key: string): string | null => {
  if (key.startsWith(secretKeyStart)) return failureText(accountFailures.secretKeyInApp);
  if (key.startsWith(publishableKeyStart)) {
    return key === publishableKeyStart ? failureText(accountFailures.publishableKeyInvalid) : null;
  }
  // An empty key splits into one part and "a.b.c.d" into four, so neither is decoded and both
  // count as invalid.
  const claims = key.split(".").length === 3 ? decodeJwtPayload(key) : null;
  if (!claims) return failureText(accountFailures.anonKeyInvalid);
  // Only this one role is refused; a token without a role passes.
  return claims.role === "service_role" ? failureText(accountFailures.serviceKeyInApp) : null;
};
