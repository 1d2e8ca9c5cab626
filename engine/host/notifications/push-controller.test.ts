/*
 * Drives PushController with a fake phone and a fake backend list, then checks the two parsers it
 * rests on: the answer to a registration and the data of a push. Tests change the phone's fields,
 * await a refresh and compare the registered tokens with the last delivery state. The token
 * reaches the controller through the subscribed listener, not as the result of register, so
 * subscribing has to come first.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BackendResult, Row } from "#engine/backend/http/backend-client.ts";
import type { NotificationPermission, PushListeners } from "#engine/platform/notification-drivers.ts";
import { defaultSettings } from "#engine/store/records/settings.ts";
import { PushController } from "./push-controller.ts";
import { checkPushRegistration } from "./push-registrations.ts";
import { pushDataToNotice } from "./pushed-notice.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A phone with a push service, and the backend's list of tokens. */
const openPush = () => {
  const phone = {
    permission: "granted" as NotificationPermission,
    settings: defaultSettings,
    token: "first" as string | null,
    renewed: "second",
    refused: new Set<string>(),
    registered: new Set<string>(),
    delivery: [] as boolean[],
  };
  let listeners: PushListeners | null = null;
  const driver = {
    permission: async () => phone.permission,
    requestPermission: vi.fn(async () => {
      phone.permission = "granted";
      return phone.permission;
    }),
    // Hands the token over before it returns, so the refresh that asked for it can register it in
    // the same pass.
    register: async () => void (phone.token && listeners?.token(phone.token)),
    subscribe: async (wanted: PushListeners) => {
      listeners = wanted;
      return () => undefined;
    },
    renewToken: vi.fn(async () => {
      phone.token = phone.renewed;
      return phone.token;
    }),
    environment: null,
  };
  const push = new PushController({
    driver,
    registrations: {
      register: async ({ token }) => {
        phone.registered.add(token);
        return phone.refused.has(token) ? "invalid" : "registered";
      },
      remove: async () => phone.registered.clear(),
      isKnown: () => phone.registered.size > 0,
    },
    userId: async () => "mei",
    settings: async () => phone.settings,
    onDelivery: (on) => void phone.delivery.push(on),
    onReceived: () => undefined,
    onTapped: () => undefined,
    diagnostic: () => undefined,
  });
  return { phone, driver, push };
};

test("only the workspace on screen asks for the permission, and only while the app is open", async () => {
  const { phone, driver, push } = openPush();
  phone.permission = "prompt";
  push.setWorkspaceActive(false);
  push.resume();
  await push.refresh();
  // Neither this nor going to the background starts a refresh, so the next one is called
  // explicitly.
  push.setWorkspaceActive(true);
  push.setActive(false);
  await push.refresh();
  expect([driver.requestPermission.mock.calls.length, phone.registered.size]).toEqual([0, 0]);
  push.setActive(true);
  // A refresh does not wait for the permission question, so awaiting it would not be enough; the
  // granted answer starts another.
  await vi.waitFor(() => expect(phone.registered.size).toBe(1));
  await push.refresh();
  expect([driver.requestPermission.mock.calls.length, [...phone.registered]]).toEqual([1, ["first"]]);
  expect(phone.delivery.at(-1)).toBe(true);
});

test("notices that were switched off end with the next start, if the backend did not hear of it at once", async () => {
  const { phone, push } = openPush();
  phone.registered.add("first");
  // The controller holds no token yet, and removal still happens because settings are read before
  // permission and token.
  phone.settings = { ...defaultSettings, conversationNotificationsEnabled: false };
  push.resume();
  await push.refresh();
  expect([[...phone.registered], phone.delivery.at(-1)]).toEqual([[], false]);
});

test("a token that the push service has given up is renewed, once a minute at most", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const { phone, driver, push } = openPush();
  phone.refused.add("first");
  push.resume();
  await push.refresh();
  // "first" is refused, renewal yields "second", and the same refresh loops once more to register
  // it.
  expect([[...phone.registered], phone.delivery.at(-1)]).toEqual([["first", "second"], true]);

  phone.refused.add("second");
  await push.refresh();
  expect([driver.renewToken.mock.calls.length, phone.delivery.at(-1)]).toEqual([1, false]);
  // The clock has stood still since the renewal, so this lands exactly on the time when the next
  // is due. The phone then returns "second" again, which counts as a failure.
  vi.advanceTimersByTime(60_000);
  await push.refresh();
  expect([driver.renewToken.mock.calls.length, phone.delivery.at(-1)]).toEqual([2, false]);
  expect(String(warn.mock.lastCall?.[1])).toContain("FCM token was not renewed");
});

const answer = (data: readonly Row[] | null, code?: string): BackendResult<readonly Row[]> => ({
  data,
  error: code ? { code, message: "column push_devices.invalidated_at does not exist", details: "", hint: "" } : null,
  status: code ? 400 : 200,
  statusText: "",
});

test.each([
  ["registered", [answer([{ invalidated_at: null }])]],
  ["invalid", [answer([{ invalidated_at: "2026-01-02" }])]],
  ["registered", [answer(null, "42703"), answer([{ updated_at: "2026-01-02" }])]],
])("%s by what the backend returns: %j", async (expected, answers) => {
  // The call is recorded before this body runs, so the first one reads answers[0]. A call too many
  // gets an empty answer, which would be thrown as a missing device.
  const upsert = vi.fn(async () => answers[upsert.mock.calls.length - 1] ?? answer([]));
  expect(await checkPushRegistration(upsert)).toBe(expected);
});

test("a refused row and one that is missing are failures", async () => {
  // The message names the column here too, but only code 42703 leads to a second write.
  await expect(checkPushRegistration(async () => answer(null, "42501"))).rejects.toMatchObject({ code: "42501" });
  await expect(checkPushRegistration(async () => answer([]))).rejects.toThrow("returned no device");
});

const place = { nodeId: "card", canvasId: "canvas" };
// An input notice takes its id from requestId, the other pushed kinds from nodeId. Cancelled is
// not pushed, and empty or non-text ids are turned away.
test.each([
  [{ ...place, kind: "done", userId: "mei" }, "terminal:card"],
  [{ ...place, kind: "input", requestId: "asked" }, "asked"],
  [{ ...place, kind: "input" }, undefined],
  [{ ...place, kind: "input", requestId: "" }, undefined],
  [{ ...place, kind: "cancelled" }, undefined],
  [{ ...place, kind: "error", nodeId: 7 }, undefined],
  [{ kind: "done", nodeId: "card" }, undefined],
  ["done", undefined],
  [null, undefined],
])("a push with %j is the notice %s", (data, id) => {
  expect(pushDataToNotice(data)?.notice.id).toBe(id);
});
