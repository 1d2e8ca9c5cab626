import { base64Url } from "#engine/shared/bytes.ts";

export const randomBase64Url = (byteCount = 32): string => base64Url(crypto.getRandomValues(new Uint8Array(byteCount)));

/** What the browser may see of a verifier, by the method "S256". */
export const pkceChallenge = async (verifier: string): Promise<string> =>
  base64Url(new Uint8Array(await crypto.subtle.digest("SHA-256", new TextEncoder().encode(verifier))));
