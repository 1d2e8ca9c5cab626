/*
 * Checks how a user learns that a turn has ended: by a notice inside the app while it is open, by
 * a notification when it is put away, and by push when the answer was asked for on another phone.
 * The tests ask a model to repeat a phrase, look for that phrase in the notification, then tap it
 * and compare what the app is asked to open with the card. A phone has to be put away before the
 * question is asked, or the answer would be told inside the app.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openAiProviderId } from "#engine/models/built-in/provider-table.ts";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { openWorld, type Phone, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
// Closed only after all tests, which share its backend and network but open their own phones.
afterAll(() => world.close());

/**
 * Each question gets a canvas of its own and is its first card. The phrase comes back as the
 * answer, so a test can tell by the body of a notification which question it belongs to. The card
 * is returned for a failed turn as well.
 */
const ask = async (phone: Phone, answer: string) => {
  const { id: canvasId } = await phone.page.evaluate(() => api.canvas.create("Boats"));
  const question = { canvasId, parentId: null, content: `Repeat after me: ${answer}` };
  return (await phone.ask({ ...question, providerId: openAiProviderId, model: "gpt-6-luna" })).card;
};

/** Without a push service the app has to tell of everything itself. */
const putAway = ({ page }: Phone): Promise<void> =>
  page.evaluate(() => {
    const fail = { message: "This phone has no push service" };
    window.emulatedPhone.addRule({ plugin: "PushNotifications", method: "register", fail });
    window.emulatedPhone.allowNotifications("granted");
    // Last of the three: when the app goes into the background, the refusal and the permission are
    // already in place.
    window.emulatedPhone.setActive(false);
  });

const notificationsOn = ({ page }: Phone) => page.evaluate(() => window.emulatedPhone.notifications());

/** Tells what the interface is asked to open, which subscribes anew when another account has come on screen. */
const tapNotification = ({ page }: Phone): Promise<ConversationNotice> =>
  page.evaluate(
    () =>
      new Promise<ConversationNotice>((open) => {
        // Subscribed before the tap, so an opening that follows at once is not missed. A promise
        // settles once, so the later subscription matters only if the first has not been called.
        const unsubscribe = api.notifications.onOpen(open);
        addEventListener("mossferry:workspace-ready", () => {
          // The old subscription belongs to the account that was on screen before. It is given up
          // first, so that one listener is left.
          unsubscribe();
          api.notifications.onOpen(open);
        });
        // Taps every notification there is, so the callers first make sure that there is exactly
        // one.
        for (const { id } of window.emulatedPhone.notifications()) window.emulatedPhone.tapNotification(id);
      }),
  );

/** When the app took and gave back its leave to work in the background, and when it raised notifications. */
const leasesAndNotifications = async ({ page }: Phone): Promise<string> =>
  (await page.evaluate(() => window.emulatedPhone.calls()))
    .filter(({ pluginId, methodName }) => pluginId === "ChatBackground" || methodName === "schedule")
    .map(({ methodName }) => methodName)
    .join(" ");

test.each(["android", "ios"] as const)("%s: the end of a turn finds the user, and a tap leads to it", async (kind) => {
  const phone = await world.openPhone(kind);
  const { page } = phone;
  await phone.signIn("New account");

  // Not awaited here on purpose: the listener has to be in the page before the question is asked,
  // and the promise settles only with the answer.
  const noticed = page.evaluate(() => new Promise((done) => api.notifications.onNotice(done)));
  const seen = await ask(phone, "a ferry");
  expect(await noticed).toMatchObject({ nodeId: seen.id, body: "a ferry", showToast: true, playSound: true });

  await putAway(phone);
  const missed = await ask(phone, "a punt");
  // The comparison also fixes the number: a second notification for the same answer would fail it.
  await expect.poll(() => notificationsOn(phone)).toMatchObject([{ title: "Mossferry · New reply", body: "a punt" }]);
  expect(await tapNotification(phone)).toMatchObject({ nodeId: missed.id, canvasId: missed.canvasId });
  // At no moment before the notification may the phone put the app to sleep.
  await expect.poll(() => leasesAndNotifications(phone)).toMatch(/begin begin end schedule end$/);

  // The language is changed before a restart, so the notification below also shows that the app
  // has kept the setting.
  await page.evaluate(() => api.settings.set({ language: "zh-CN" }));
  await phone.restart();
  await page.locator('html[lang="zh-CN"]').waitFor();
  // The page is a new one after the restart, so the phone is put away again.
  await putAway(phone);
  const refusal = { status: 400, body: { error: { message: "No" } } };
  world.network.faults.add({ match: { path: "/openai/responses" }, response: refusal });
  // The fault is cleared whether or not the question gets through, as the following tests use the
  // same network.
  const failed = await ask(phone, "a raft").finally(() => world.network.faults.clear());
  await expect.poll(() => notificationsOn(phone)).toMatchObject([{ title: "Mossferry · 对话执行失败，请查看详情" }]);
  expect(await tapNotification(phone)).toMatchObject({ nodeId: failed.id, kind: "error" });
});

test("an account that was never on screen tells of an answer on another phone, in the language of the app", async () => {
  const [work, home] = [await world.backend.auth.accounts.create(), await world.backend.auth.accounts.create()];
  const [phone, other] = [await world.openPhone(), await world.openPhone()];
  await phone.signIn(work.email);
  await phone.signIn(home.email, "add-account");
  // Before the restart the work account has been on screen. Now the app starts with the other one,
  // and work stays in the background until the tap.
  await phone.restart();
  await putAway(phone);

  await other.signIn(work.email);
  const card = await ask(other, "a barge");
  // Nothing wakes the phone: it has to come upon the answer with one of its regular syncs.
  await expect.poll(() => notificationsOn(phone)).toMatchObject([{ title: "Mossferry · New reply", body: "a barge" }]);

  expect(await tapNotification(phone)).toMatchObject({ nodeId: card.id, canvasId: card.canvasId });
  // The tap has to do more than open a card: it brings the account that the answer belongs to on
  // screen, and the canvas asked on the other phone is there too.
  expect(await phone.page.evaluate(() => api.auth.status())).toMatchObject({ email: work.email });
  expect(await phone.page.evaluate((id) => api.node.tree(id), card.canvasId)).toMatchObject([{ id: card.id }]);
});

test("what happens elsewhere reaches a phone in a pocket at once, and a tap leads to it", async () => {
  const person = await world.backend.auth.accounts.create();
  const [phone, other] = [await world.openPhone("ios"), await world.openPhone()];
  await phone.signIn(person.email);
  await other.signIn(person.email);
  // Unlike putAway, this leaves the push service working, so the phone can be reached from
  // outside.
  await phone.page.evaluate(() => {
    window.emulatedPhone.allowNotifications("granted");
    return api.settings.set({ conversationNotificationsEnabled: true });
  });
  const devices = "select platform, apns_environment from push_devices where user_id = $1";
  const registered = () => world.backend.database.asService((sql) => sql.query(devices, [person.id]));
  // The phone has to be registered before it goes into the background and the other one asks, or
  // there would be no device to send the answer to.
  await expect.poll(async () => (await registered()).rows).toMatchObject([{ platform: "ios" }]);
  await phone.page.evaluate(() => window.emulatedPhone.setActive(false));

  const card = await ask(other, "a schooner");
  await expect
    .poll(() => notificationsOn(phone))
    .toMatchObject([{ title: "Mossferry · New reply", body: "a schooner" }]);
  expect(await tapNotification(phone)).toMatchObject({ nodeId: card.id, canvasId: card.canvasId });
});
