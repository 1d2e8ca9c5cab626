/*
 * Follows an update from the notice to the phone's installer, and from a refused sign-in to the
 * download button. Both tests share one world and set the versions that its backend reports before
 * they open a phone, so that the app meets them at its start.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test("an old app learns of a new version, and hands only the right file to the phone's installer", async () => {
  world.backend.releases.latestVersion = "9.0.0";
  const phone = await world.openPhone();
  const { page } = phone;
  await phone.signIn("New account");
  await page.getByText("Version v9.0.0 is available in Settings").waitFor();

  await page.getByRole("button", { name: /^Settings/ }).click();
  const install = page.getByRole("button", { name: "Download and update" });
  world.network.faults.add({ match: { path: ".apk.sha256" } });
  // The download succeeds as a request but carries the wrong content, so the app itself has to
  // reject it and leave no update.apk behind.
  world.network.faults.add({ match: { path: "-android.apk" }, response: { status: 200, body: "Not an app" } });
  await install.click();
  await page.locator(".update-progress").getByRole("alert").waitFor();
  expect((await phone.files()).has("update.apk")).toBe(false);

  world.network.faults.clear();
  const download = Promise.withResolvers<void>();
  // The download hangs on this promise, which keeps the percentage on screen for the accessibility
  // check until resolve lets it finish.
  world.backend.releases.goesOn = download.promise;
  await install.click();
  await page.getByText(/^\d+%$/).waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  download.resolve();
  await page.getByText("Installer opened. Follow the system prompts").waitFor();
  expect((await phone.files()).has("update.apk")).toBe(true);
});

test("an app that is too old to sign in leads to the new version", async () => {
  world.backend.releases.latestVersion = "9.0.0";
  world.backend.models.oldestVersion = "9.0.0";
  const { page } = await world.openPhone("android", { screen: "phone" });
  await page.getByRole("button", { name: "Update", exact: true }).tap();
  await page.getByRole("button", { name: "Download and update" }).waitFor();
});
