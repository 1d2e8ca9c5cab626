import { expect, test } from "vitest";
import { directBackendUrl, gatewayBackendUrl } from "#engine/shared/build-settings.ts";
import { backendRoutes, pathBelow } from "./backend-routes.ts";

const relay = "https://relay.example.test/supabase";

test("the known routes come in order, each once, and an unknown backend has no other", () => {
  expect(backendRoutes(`${gatewayBackendUrl}/`, `${relay}/`)).toEqual([gatewayBackendUrl, directBackendUrl, relay]);
  expect(backendRoutes(directBackendUrl, gatewayBackendUrl)).toEqual([directBackendUrl, gatewayBackendUrl]);
  expect(backendRoutes("https://offline.invalid", relay)).toEqual(["https://offline.invalid"]);
});

test.each([
  ["http://relay.example.test/supabase", "unencrypted"],
  ["https://relay.example.test/", "another path"],
  ["https://name:word@relay.example.test/supabase", "credentials"],
  ["https://relay.example.test/supabase?to=elsewhere", "a query"],
  ["https://relay.example.test/supabase#part", "a fragment"],
])("%s is no relay: %s", (url) =>
  expect(() => backendRoutes(gatewayBackendUrl, url)).toThrow("Remote relay must be an HTTPS /supabase URL"),
);

test.each([
  ["https://a.test/supabase", "https://a.test/supabase/rest/v1/nodes?select=*", "/rest/v1/nodes"],
  ["https://a.test", "https://a.test/rest/v1/nodes", "/rest/v1/nodes"],
  ["https://a.test/supabase", "https://a.test/supabase-old/rest", null],
  ["https://a.test/supabase", "https://b.test/supabase/rest", null],
])("below %s, %s is %s", (base, url, path) => expect(pathBelow(base, new URL(url))).toBe(path));
