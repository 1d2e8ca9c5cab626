/*
 * Runs NotificationService against a simulated phone whose driver, overlay and account write what
 * they are asked to do into one ordered list of effects, which the tests empty and compare.
 * Settings and read receipts live in a test repository that the service reads through its own
 * settings call. Several of the phone's answers pause first and can then run a hook, so a test can
 * change the app in the middle of a decision. The browser tests and the failure test build the
 * service themselves, without an account.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import type {
  LocalNotificationDriver,
  NotificationAction,
  NotificationPermission,
  SystemNotification,
} from "#engine/platform/notification-drivers.ts";
import type { Settings } from "#engine/store/records/settings.ts";
import { openRepository } from "#engine/store/testing/open-repository.ts";
import { NotificationService } from "./notification-service.ts";

/**
 * The points at which the service waits for the phone. Announcing a notice passes the first four
 * in this order; "delivered" comes up when an update looks for the notification it is to replace.
 */
type Wait = "start" | "permission" | "account" | "settings" | "delivered";

/** An Android phone with one account's service on it. */
const startPhone = async () => {
  const { repository } = await openRepository();
  const channels = new Set<string>();
  /** What lies on the phone, by id. */
  const shown = new Map<number, SystemNotification>();
  // One list for the interface, the system and the other account, so that a comparison also checks
  // the order between them and that nothing else happened.
  const effects: string[] = [];
  const heard: ConversationNotice[] = [];
  let tap: (action: NotificationAction) => void = () => undefined;
  let taps = 0;

  const phone = {
    shown,
    heard,
    permission: "granted" as NotificationPermission,
    userId: "me" as string | null,
    /** What happens in the middle of a wait. */
    during: {} as Partial<Record<Wait, () => unknown>>,
    overlay: { covered: false, close: async () => void effects.push("uncovered") },
    // Each tap gets a new id, because the service passes over an id it has already followed. The
    // service does not hand back a promise for a tap, so settling gives the opening time to finish
    // before the test looks.
    tap: async (extra: unknown, actionId = "tap") => {
      taps += 1;
      tap({ id: taps, actionId, extra });
      await settle();
    },
    set: (settings: Partial<Settings>) => repository.setSettings(settings),
    // The receipt is for the node "card", which the sample notices carry, so it makes a finished
    // turn there count as read.
    markRead: () => repository.setSettings({ conversationReadReceipts: { card: true } }),
    // Empties the list while returning it: each check sees just what came since the one before.
    takeEffects: () => effects.splice(0),
  };
  // Settling first lets the caller run on until it really waits. The hook is looked up after that,
  // so one that is set right after startPhone returns still catches the start. It runs at every
  // wait of its name until it is removed.
  const pass = async (wait: Wait): Promise<void> => {
    await settle();
    await phone.during[wait]?.();
  };

  const driver: LocalNotificationDriver = {
    // The answer is read after the hook, here as in the account and the settings below, so a
    // change made during the wait is already in what the service gets.
    permission: async () => {
      await pass("permission");
      return phone.permission;
    },
    requestPermission: async () => {
      effects.push("asked");
      return phone.permission;
    },
    createChannel: async ({ id }) => void channels.add(id),
    schedule: async (notification) => {
      // A notification for a channel that does not exist vanishes without an error. A service that
      // scheduled before its channels were created would therefore show up as a missing effect.
      if (!channels.has(notification.channelId)) return;
      // Keyed by the system id: scheduling under the same id replaces the entry, under a new id it
      // adds a second one.
      shown.set(notification.id, notification);
      // No sound file is written as "quiet". A plain audible notification becomes "system
      // mos_done.wav", a silent update "system quiet passive".
      const { sound = "quiet", foreground, interruptionLevel } = notification;
      effects.push(["system", sound, !foreground && "unless open", interruptionLevel].filter(Boolean).join(" "));
    },
    deliveredIds: async () => {
      await pass("delivered");
      return [...shown.keys()];
    },
    onAction: async (listener) => {
      await pass("start");
      tap = listener;
      return () => undefined;
    },
  };

  // Flags that are missing count as off, so a notice with neither reads "silent".
  const flags = ({ showToast, playSound }: ConversationNotice): string =>
    [showToast && "toast", playSound && "sound"].filter(Boolean).join(" and ") || "silent";

  const service = new NotificationService({
    driver,
    overlay: phone.overlay,
    settings: async () => {
      await pass("settings");
      return repository.getSettings();
    },
    acceptsNotice: async (nodeId) => nodeId === "card",
    account: {
      userId: async () => {
        await pass("account");
        return phone.userId;
      },
      open: async (userId, { id }) => void effects.push(`open ${id} of ${userId}`),
      notify: async (_userId, notice, volume) => void effects.push(`other account: ${flags(notice)} at ${volume}`),
    },
  });
  // Subscribed before the service has finished starting, so that no notice is held back for a late
  // listener.
  service.api.onNotice((notice) => {
    heard.push(notice);
    effects.push(`interface: ${flags(notice)}`);
  });
  return Object.assign(phone, { service });
};

type Phone = Awaited<ReturnType<typeof startPhone>>;

/**
 * A timer fires after the promise callbacks that are already queued, so everything that can go on
 * without a timer of its own has done so by then.
 */
const settle = () => new Promise((done) => setTimeout(done));

const done: ConversationNotice = {
  id: "terminal:card",
  nodeId: "card",
  canvasId: "canvas",
  kind: "done",
  body: "Paris.",
};
/**
 * Keeps the body "Paris." of the finished turn, which later shows that the text of a question is
 * passed on unchanged.
 */
const question: ConversationNotice = { ...done, id: "set", kind: "input", conversationMode: "codex" };

let warnings: string[];
beforeEach(() => {
  warnings = [];
  // Keeps the first argument of each warning and silences the console; the failure test compares
  // the list.
  vi.spyOn(console, "warn").mockImplementation((text) => void warnings.push(text));
});
afterEach(() => vi.restoreAllMocks());

/**
 * "active" is expected when the interface shows this workspace, "inactive" when it shows another
 * account's. Push delivery is on in the first two cases as well, where it must change nothing: it
 * replaces the system notification only while the app is in the background. A covered app is still
 * in the foreground, so it has to schedule its own.
 */
const situations = [
  {
    app: "on screen",
    foreground: true,
    covered: false,
    pushed: true,
    active: ["interface: toast and sound"],
    inactive: ["other account: toast and sound at 50"],
  },
  {
    app: "covered",
    foreground: true,
    covered: true,
    pushed: true,
    active: ["interface: silent", "system mos_done.wav"],
    inactive: ["system mos_done.wav"],
  },
  {
    app: "in the background",
    foreground: false,
    covered: false,
    pushed: false,
    active: ["interface: silent", "system mos_done.wav"],
    inactive: ["system mos_done.wav"],
  },
  {
    app: "in the background, with push delivery",
    foreground: false,
    covered: false,
    pushed: true,
    active: ["interface: silent"],
    inactive: [],
  },
];

describe.each(situations)("with the app $app", ({ foreground, covered, pushed, ...expected }) => {
  /** The effects of one notice when something happens in the middle of a wait. */
  const effectsOf = async (active: boolean, wait?: Wait, event?: (phone: Phone) => unknown) => {
    const phone = await startPhone();
    const { service } = phone;
    // Set before the notice is received, while the service is still starting, so that even the
    // "start" hook is in place in time.
    if (wait) phone.during[wait] = () => event?.(phone);
    phone.overlay.covered = covered;
    service.setActive(foreground);
    service.setRemoteDelivery(pushed);
    service.setWorkspaceActive(active);
    await service.receive(done);
    return phone.takeEffects();
  };

  test("a finished turn reaches the user once", async () => {
    expect(await effectsOf(true)).toEqual(expected.active);
    expect(await effectsOf(false)).toEqual(expected.inactive);
  });

  // Each change arrives when the service has already taken the notice but not yet decided. The
  // decision must follow the state at the end of the waits, not the one at the beginning.
  test.each<Wait>(["start", "permission", "account", "settings"])("all may change while it waits: %s", async (wait) => {
    for (const active of [true, false]) {
      expect(await effectsOf(active, wait, ({ service }) => service.setEnabled(false))).toEqual([]);
      expect(await effectsOf(active, wait, ({ markRead }) => markRead())).toEqual([]);
      // On screen, for example, a notice that began as active ends as "other account: toast and
      // sound at 50", with no trace in the interface.
      const switched = await effectsOf(active, wait, ({ service }) => service.setWorkspaceActive(!active));
      expect(switched).toEqual(active ? expected.inactive : expected.active);
      // The settings come last and from memory: nobody signs out meanwhile.
      if (wait === "settings") continue;
      expect(await effectsOf(active, wait, (phone) => Object.assign(phone, { userId: null }))).toEqual([]);
    }
  });
});

test("an app that leaves the screen meanwhile still tells", async () => {
  const phone = await startPhone();
  const { service, takeEffects } = phone;
  // The account is asked after the permission and before the settings. Visibility is judged after
  // all three, so the notice counts as unseen and goes to the system.
  phone.during.account = () => service.setActive(false);
  await service.receive(done);
  expect(takeEffects()).toEqual(["interface: silent", "system mos_done.wav"]);
});

// A volume of 0 works like sound switched off. Without a toast there is no system notification
// either, while the sound alone still plays on screen. With notifications off altogether, the
// interface still gets the notice, silently.
test.each([
  { set: { conversationNotificationVolume: 0 }, toast: "toast", system: ["system quiet"] },
  { set: { conversationNotificationSound: false }, toast: "toast", system: ["system quiet"] },
  { set: { conversationNotificationsEnabled: false }, toast: "silent", system: [] },
  { notice: { playSound: false }, toast: "toast", system: ["system quiet"] },
  { notice: { showToast: false }, toast: "sound", system: [] },
])("$set $notice: $toast", async ({ set = {}, notice = {}, toast, system }) => {
  const { service, set: change, takeEffects } = await startPhone();
  await change(set);
  await service.receive({ ...done, ...notice });
  service.setActive(false);
  // The second notice needs an id of its own: under the first one's it would be an update, which
  // comes silently whatever the settings say.
  await service.receive({ ...done, ...notice, id: "terminal:next" });
  expect(takeEffects()).toEqual([`interface: ${toast}`, "interface: silent", ...system]);
});

test("push delivery covers what the backend sends, and nothing else", async () => {
  const { service, takeEffects } = await startPhone();
  service.setActive(false);
  service.setRemoteDelivery(true);
  // Errors and questions of the "codex" mode are left to the backend, so the interface hears of
  // them and the system does not. A question of another mode and an approval are not sent by it
  // and must be shown here.
  await service.receive({ ...done, kind: "error" });
  await service.receive(question);
  expect(takeEffects()).toEqual(["interface: silent", "interface: silent"]);
  await service.receive({ ...question, id: "chat", conversationMode: "chat" });
  await service.receive({ ...question, id: "approval", kind: "approval" });
  expect(takeEffects()).toEqual([
    "interface: silent",
    "system mos_input.wav",
    "interface: silent",
    "system mos_input.wav",
  ]);
});

describe("what comes again", () => {
  test("only replaces the preview, unless it says less", async () => {
    const phone = await startPhone();
    const { service, heard, shown, takeEffects } = phone;
    service.setActive(false);
    // The second comes while the first is still on its way.
    await Promise.all([service.receive(done), service.receive({ ...done, body: "Paris, in France." })]);
    await service.receive({ ...done, body: "New reply" });
    // The third notice says less than the second, so the earlier text stays. The notification
    // already shows that text and is not scheduled again, which is why the last effect is the
    // interface's alone.
    expect(heard.map(({ body }) => body)).toEqual(["Paris.", "Paris, in France.", "Paris, in France."]);
    expect(takeEffects()).toEqual([
      "interface: silent",
      "system mos_done.wav",
      "interface: silent",
      "system quiet passive",
      "interface: silent",
    ]);
    // One entry, since the update went out under the id of the first notification.
    expect([...shown.values()]).toMatchObject([{ title: "Mossferry · 新回复", body: "Paris, in France." }]);

    // The card is read while the ids on show are fetched, after the interface has had its update.
    // The settings are looked at once more after that wait, which keeps a reply that was just read
    // from being put up again.
    phone.during.delivered = phone.markRead;
    await service.receive({ ...done, body: "Read by now." });
    expect(takeEffects()).toEqual(["interface: silent"]);
  });

  test("leaves a notification alone that the user removed", async () => {
    const { service, shown, takeEffects } = await startPhone();
    service.setActive(false);
    await service.receive(done);
    // Stands for the user swiping it away. The service finds its id gone and must not bring the
    // notification back, though the interface still gets the longer text.
    shown.clear();
    await service.receive({ ...done, body: "Paris, in France." });
    expect(takeEffects()).toEqual(["interface: silent", "system mos_done.wav", "interface: silent"]);
  });

  test("does not pass a failure's text off as a reply", async () => {
    const { service, heard } = await startPhone();
    service.api.setLanguage("en");
    await service.receive({ ...done, kind: "error", body: "The network failed" });
    // Same id as the failure, but no text. Only the bodies of finished turns are remembered, so
    // the default reply text is used and not "The network failed".
    await service.receive({ ...done, body: undefined });
    expect(heard.at(-1)?.body).toBe("Your reply is ready");
  });
});

test("an account finds what it missed when it comes on screen, without a sound", async () => {
  const { service, heard, takeEffects } = await startPhone();
  service.setWorkspaceActive(false);
  await service.receive(done);
  await service.receive({ ...done, body: "Paris, in France." });
  await service.receive(question);
  takeEffects();
  service.setWorkspaceActive(true);
  // Coming on screen starts the handover without returning a promise, so the test has to wait for
  // the notices to arrive.
  await vi.waitFor(() => expect(heard).toHaveLength(2));
  expect(takeEffects()).toEqual(["interface: silent", "interface: silent"]);
  // Three notices came, but two ids: the longer reply took the place of the first and kept its
  // position ahead of the question.
  expect(heard.map(({ body }) => body)).toEqual(["Paris, in France.", "Paris."]);
});

describe("where accounts play no part", () => {
  const startInBrowser = async () => {
    const { repository } = await openRepository();
    return new NotificationService({
      driver: null,
      overlay: { covered: false, close: async () => undefined },
      settings: () => repository.getSettings(),
      acceptsNotice: async () => true,
    });
  };

  test("an interface that comes late gets the last of each notice, silenced, and the last one to open", async () => {
    const service = await startInBrowser();
    await service.receive(done);
    await service.receive({ ...done, body: "Paris, in France." });
    // Nobody listens yet. Notices are kept by id, so both remain, but openings share a single
    // place, where the second call replaces the question with the finished turn.
    service.openRemoteNotice(question);
    service.openRemoteNotice(done);
    const notices: ConversationNotice[] = [];
    const opened: string[] = [];
    service.api.onNotice((notice) => notices.push(notice));
    const remove = service.api.onOpen(({ id }) => opened.push(id));
    expect(notices).toMatchObject([
      { id: done.id, showToast: false, playSound: false },
      { id: question.id, showToast: false, playSound: false },
    ]);
    remove();
    // After the subscription is removed, this opening no longer reaches the list.
    service.openRemoteNotice(question);
    expect(opened).toEqual([done.id]);
  });

  test("only ended turns wait for the workspace to come on screen", async () => {
    const service = await startInBrowser();
    const notices: ConversationNotice[] = [];
    service.api.onNotice((notice) => notices.push(notice));
    service.setWorkspaceActive(false);
    await service.receive(done);
    // Without an account to show it beside another workspace, nobody could see the question now,
    // and it is dropped rather than kept.
    await service.receive(question);
    service.setWorkspaceActive(true);
    // Notices are handled one at a time and the waiting one was put in line first, so awaiting
    // this one covers both. The waiting one was silenced when it was put aside; this one has its
    // toast and sound.
    await service.receive({ ...done, id: "terminal:next" });
    expect(notices).toMatchObject([
      { id: done.id, showToast: false, playSound: false },
      { id: "terminal:next", showToast: true, playSound: true },
    ]);
  });
});

describe("a tapped notification", () => {
  test("opens its card in its account, from under the browser", async () => {
    const phone = await startPhone();
    const { service, shown, tap, takeEffects } = phone;
    service.setActive(false);
    await service.receive(done);
    const [notification] = shown.values();
    phone.overlay.covered = true;
    takeEffects();
    // Neither another action nor a tap while a different workspace is on screen may open anything
    // or mark the tap as followed.
    await tap(notification?.extra, "dismiss");
    service.setWorkspaceActive(false);
    await tap(notification?.extra);
    service.setWorkspaceActive(true);
    expect(takeEffects()).toEqual([]);
    await tap(notification?.extra);
    // The overlay is closed first, so that the card does not open underneath it.
    expect(takeEffects()).toEqual(["uncovered", "open terminal:card of me"]);
  });

  test("without an account opens only a card of this workspace", async () => {
    const { service, tap } = await startPhone();
    const opened: ConversationNotice[] = [];
    service.api.onOpen((notice) => opened.push(notice));
    await tap({ conversationNotice: { ...done, nodeId: "unknown" } });
    await tap({ conversationNotice: { ...done, kind: "cancelled" } });
    await tap({ conversationNotice: { ...done, canvasId: 7 } });
    await tap("nonsense");
    // A body of the wrong type and a field that is not known are left out, and the card still
    // opens from the rest.
    await tap({ conversationNotice: { ...done, body: 7, color: "red" } });
    const { body: _, ...rest } = done;
    expect(opened).toEqual([{ ...rest, showToast: false }]);
  });
});

test("polled questions are announced once, and only when the interface does not show them", async () => {
  const { service, heard, takeEffects } = await startPhone();
  const ask = (id: string, more = {}) => ({
    id,
    nodeId: "card",
    canvasId: "canvas",
    questions: [
      { id: "1", question: " Which  city? " },
      { id: "2", question: "Password?", isSecret: true },
    ],
    ...more,
  });
  // The interface is showing, so this set is noted as seen without a notice. It stays silent in
  // the later polls, even with the app in the background.
  await service.receivePolledQuestions([ask("seen")]);
  service.setActive(false);
  const sets = [ask("seen"), ask("new"), ask("answered", { status: "answered" }), ask("late", { expiresAt: 1 })];
  await service.receivePolledQuestions(sets);
  await service.receivePolledQuestions(sets);
  expect(takeEffects()).toEqual(["interface: silent", "system mos_input.wav"]);
  // Of the two questions one is left: the secret one appears neither in the preview nor in the
  // activity. The preview has its spaces tidied, from " Which  city? " to "Which city?".
  expect(heard).toMatchObject([
    { id: "new", questionPreview: "Which city?", questionActivity: { status: "pending", questions: [{}] } },
  ]);
});

test("the permission is asked for once, and only on screen", async () => {
  const phone = await startPhone();
  const { service, set, takeEffects } = phone;
  phone.permission = "prompt";
  service.setActive(false);
  await service.preparePermission();
  service.setActive(true);
  await set({ conversationNotificationsEnabled: false });
  await service.preparePermission();
  await set({ conversationNotificationsEnabled: true });
  // The workspace leaves the screen while the phone is being asked for its state. The check is
  // repeated after that wait, so no prompt appears over another account.
  phone.during.permission = () => service.setWorkspaceActive(false);
  await service.preparePermission();
  phone.during = {};
  service.setWorkspaceActive(true);
  expect(takeEffects()).toEqual([]);
  // Two calls at the same time share one request, so the user is asked once.
  await Promise.all([service.preparePermission(), service.preparePermission()]);
  expect(takeEffects()).toEqual(["asked"]);
  phone.permission = "denied";
  await service.preparePermission();
  expect(takeEffects()).toEqual([]);
});

test("a phone that fails costs no more than its notifications", async () => {
  const { repository } = await openRepository();
  const fail = async () => {
    throw new Error("The bridge is gone");
  };
  const driver = { permission: fail, requestPermission: fail, createChannel: fail, schedule: fail, deliveredIds: fail };
  const notices: ConversationNotice[] = [];
  const start = (more: Partial<LocalNotificationDriver>) => {
    const service = new NotificationService({
      driver: { ...driver, onAction: fail, ...more },
      overlay: { covered: false, close: fail },
      settings: () => repository.getSettings(),
      acceptsNotice: fail,
    });
    service.api.onNotice((notice) => notices.push(notice));
    service.setActive(false);
    return service;
  };
  // The state of the permission cannot be read, which counts as not granted: nothing is scheduled,
  // and the failed start is the one warning.
  await start({}).receive(done);
  // With the permission granted the service does try to schedule, which adds a second warning
  // after that of the start. The interface has its notice by then.
  await start({ permission: async () => "granted" }).receive(done);
  expect(notices).toHaveLength(2);
  expect(warnings).toEqual(["初始化系统通知失败", "初始化系统通知失败", "显示系统通知失败"]);
});
