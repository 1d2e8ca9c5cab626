import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Claims } from "../backend-types.ts";

/** JSON web tokens of one purpose. Those signed for another purpose, or by another backend, are foreign here. */
export interface TokenSigner {
  sign(claims: Claims, lifeSeconds: number): string;
  /** The claims, or null when the token is foreign, damaged or expired. */
  verify(token: string): Claims | null;
}

export const createTokenSigner = (secret: Uint8Array, purpose: "access" | "download"): TokenSigner => {
  const key = createHmac("sha256", secret).update(purpose).digest();
  const signatureOf = (content: string): Buffer => createHmac("sha256", key).update(content).digest();
  return {
    sign: (claims, lifeSeconds) => {
      const iat = Math.floor(Date.now() / 1_000);
      const content = `${header}.${encode({ ...claims, iat, exp: iat + lifeSeconds })}`;
      return `${content}.${signatureOf(content).toString("base64url")}`;
    },
    verify: (token) => {
      const end = token.lastIndexOf(".");
      const content = token.slice(0, Math.max(0, end));
      const signature = Buffer.from(token.slice(end + 1), "base64url");
      const expected = signatureOf(content);
      if (signature.length !== expected.length || !timingSafeEqual(signature, expected)) return null;
      const claims = JSON.parse(Buffer.from(content.slice(header.length + 1), "base64url").toString()) as Claims;
      return Number(claims.exp) * 1_000 > Date.now() ? claims : null;
    },
  };
};

/** The backend's secret: made at the first start and kept beside the data, for its owner's eyes only. */
export const backendSecret = (folder: string | undefined): Uint8Array => {
  if (!folder) return randomBytes(32);
  const file = join(folder, "signing-key");
  mkdirSync(folder, { recursive: true });
  try {
    writeFileSync(file, randomBytes(32), { mode: 0o600, flag: "wx" });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
  return readFileSync(file);
};

const encode = (value: object): string => Buffer.from(JSON.stringify(value)).toString("base64url");
const header = encode({ alg: "HS256", typ: "JWT" });
