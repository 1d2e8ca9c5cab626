import { expect, test } from "vitest";
import * as settings from "./build-settings.ts";
import { isUuid } from "./identifiers.ts";

test("the default backend is one that a phone accepts", () => {
  const gateway = new URL(settings.gatewayBackendUrl);
  expect([gateway.protocol, gateway.pathname]).toEqual(["https:", "/supabase"]);
  const direct = new URL(settings.directBackendUrl);
  expect([direct.protocol, direct.pathname]).toEqual(["https:", "/"]);
  expect(settings.backendAnonKey).toMatch(/^sb_publishable_./);
  expect(isUuid(settings.oauthClientId)).toBe(true);
});

test("every built-in provider has an id of its own", () => {
  const ids = Object.values(settings.builtInProviderUuids);
  expect(ids.every(isUuid)).toBe(true);
  expect(new Set(ids).size).toBe(14);
});
