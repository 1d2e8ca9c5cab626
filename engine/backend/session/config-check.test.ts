/*
 * Runs the check over pairs of address and key, each with the message it must fail with or null
 * where it must pass, and then once over the values this build carries.
 */
import { expect, test } from "vitest";
import { base64Url } from "#engine/shared/bytes.ts";
import { assertMobileBackendConfig } from "./config-check.ts";

const address = "https://backend.test";
/**
 * Only the middle part varies, since the check reads its claims from there; the outer two merely
 * make up the three parts it counts.
 */
const token = (claims: unknown) => `e30.${base64Url(new TextEncoder().encode(JSON.stringify(claims)))}.c2ln`;

test.each<[string, string, string | null]>([
  ["backend.test", "sb_publishable_a", "移动端云同步地址无效"],
  ["http://backend.test", "sb_publishable_a", "移动端云同步只允许使用 HTTPS Supabase 地址"],
  [address, " sb_publishable_a ", null],
  [address, "sb_publishable_", "移动端 Supabase publishable key 格式无效"],
  [address, "sb_secret_a", "移动安装包中禁止使用 Supabase secret 密钥"],
  [address, token({ role: "anon" }), null],
  [address, token({}), null],
  [address, token({ role: "service_role" }), "移动安装包中禁止使用 Supabase service_role 密钥"],
  [address, `${token({ role: "anon" })}.more`, "移动端 Supabase anon key 格式无效"],
  [address, "a.b.c", "移动端 Supabase anon key 格式无效"],
  [address, "", "移动端 Supabase anon key 格式无效"],
])("%s with the key %j: %s", (url, key, failure) => {
  const check = () => assertMobileBackendConfig(url, key);
  // An Error as the expectation compares the whole message, where a plain string would be content
  // with a part of it.
  if (failure) expect(check).toThrow(new Error(failure));
  else expect(check).not.toThrow();
});

test("this build is fit for a phone", () => expect(() => assertMobileBackendConfig()).not.toThrow());
