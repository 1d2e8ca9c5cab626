/*
 * Adds code repositories to the composer by their address and asks questions that can be answered
 * from their files, in English and in Chinese. The world is opened with a repository host, which
 * serves both tests. add walks through the menu and the dialog with the labels of one language,
 * and ask sends a question and returns the finished answer as text. A repository shows as a chip
 * in the composer, which the tests wait for before they ask.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { createRepositoryHost } from "#emulators/web/repositories/repository-host.ts";
import { openWorld, type Phone, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld(createRepositoryHost());
});
afterAll(() => world.close());

const composerOf = ({ page }: Phone) => page.locator(".composer-shell");

/** Adds a repository through the menu of the paper clip. */
const add = async (phone: Phone, [clip, item, confirm]: readonly [string, string, string], address: string) => {
  await composerOf(phone).getByRole("button", { name: clip }).tap();
  await phone.page.getByRole("menuitem", { name: item }).tap();
  await phone.page.getByRole("dialog").getByRole("textbox").fill(address);
  await phone.page.getByRole("dialog").getByRole("button", { name: confirm }).tap();
};

/**
 * The paper clip, the menu item and the confirming button, in the order in which add takes them
 * apart.
 */
const english = ["Add attachment", "Code repository", "OK"] as const;
const chinese = ["添加附件", "代码仓库", "确定"] as const;

const ask = async ({ page }: Phone, question: string): Promise<string> => {
  await page.locator(".composer-shell textarea").fill(question);
  await page.locator(".composer-send").tap();
  // Turns are told apart by their question alone, so no question asked on a phone may be contained
  // in another one there.
  const turn = page.locator(".detail-turn", { hasText: question });
  await turn.waitFor();
  // The turn is on the page before its answer is complete. The text is read only after the line
  // about branching, in either language, has appeared.
  await page.getByText(/^(?:Branching from|从「)/).waitFor();
  return (await turn.locator(".markdown-run").allTextContents()).join("\n");
};

test("a repository's address, its way here, and an answer from its files; still there after a restart", async () => {
  const person = await world.backend.auth.accounts.create();
  const phone = await world.openPhone("android", { screen: "phone" });
  await phone.signIn(person.email);
  const { promise: held, resolve: letThrough } = Promise.withResolvers<void>();
  // Holding back the archive keeps the progress bar on the screen until it has been looked at. The
  // fault is good for one request, so the later download from the other host is not held.
  world.network.faults.add({ match: { path: "archive.zip" }, times: 1, before: () => held });
  await add(phone, english, "https://gitlab.com/tidewater/tools/ferry-times");
  await phone.page.getByRole("progressbar", { name: "Downloading the repository snapshot…" }).waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  letThrough();
  const chip = composerOf(phone).getByRole("listitem").filter({ hasText: "ferry-times" });
  await chip.waitFor();

  const answer = await ask(phone, "What does nextDeparture return?");
  expect(answer).toContain("src/timetable.ts");
  await phone.restart();
  await chip.waitFor();
  expect(await ask(phone, "Where is nextDeparture?")).toContain("src/timetable.ts");
  await composerOf(phone).getByRole("button", { name: "Remove codebase ferry-times" }).tap();
  // The next repository is called ferry-times too. Unless the old chip is gone first, the wait
  // after adding would be satisfied by it.
  await chip.waitFor({ state: "detached" });
  // This one sends browsers to its sign-in page.
  await add(phone, english, "https://gitee.com/tidewater/ferry-times");
  await chip.waitFor();
  expect(phone.printed.filter((text) => text.startsWith("Uncaught"))).toEqual([]);
});

test("in Chinese, and why a repository cannot be added", async () => {
  const person = await world.backend.auth.accounts.create();
  const phone = await world.openPhone("ios", { screen: "phone", locale: "zh-CN" });
  await phone.signIn(person.email);
  await add(phone, chinese, "https://github.com/tidewater/nothing");
  await phone.page.getByRole("alert").getByText("仓库不存在、不是公开仓库，或地址不正确").waitFor();
  await add(phone, chinese, "https://github.com/tidewater/ferry-clock");
  await composerOf(phone).getByRole("button", { name: "移除 Codebase ferry-clock" }).waitFor();
  expect(await ask(phone, "nextDeparture 在哪里？")).toContain("src/timetable.ts");
});
