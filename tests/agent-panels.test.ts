/*
 * Works the panels that slash commands open for an agent, and checks the outcome on the page, in
 * the computer's home folder and in what the phone has kept. Both tests share one world, opened
 * once before them, and each gets its own agent page from openAgent. A test runs a command, acts
 * in its panel and goes back before it runs the next.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openAgent } from "./open-agent.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
// When openWorld fails there is no world yet, and the question mark keeps the teardown from adding
// a second error.
afterAll(() => world?.close());

test("what has changed on the computer is read line by line, and a plugin is found and installed", async () => {
  const { computer, phone, page, button, run, pressBack } = await openAgent(world, "Codex", { theme: "light" });
  await computer.home.write("tide-table/README.md", "The tide comes twice.");
  await run("/diff");
  await page.getByText("The tide comes twice.").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await pressBack();

  await run("/plugins");
  await page.getByLabel("Search command results").fill("plugin 77");
  // Waits until the search has narrowed the list to a single plugin, as a tap on a locator with
  // several matches throws.
  await expect.poll(() => button("Install").count()).toBe(1);
  await button("Install").tap();
  await button("Disable").waitFor();
  await pressBack();
  await button("Run command").waitFor({ state: "detached" });
  expect(await page.getByRole("dialog").count()).toBe(0);
});

test("a server is signed in to, a plugin set up and a memory file written, and no secret stays on the phone", async () => {
  const { computer, phone, page, button, run, pressBack } = await openAgent(world, "Claude Code");
  await run("/mcp");
  await button("Sign in").tap();
  await button("Confirm").tap();
  await page.getByLabel("Authorization redirect URL").fill("http://localhost/callback?code=secret-code");
  await button("Submit authorization").tap();
  await page.getByText("Authorization required").waitFor({ state: "detached" });
  expect(await phone.accessibilityFaults()).toEqual([]);
  await pressBack();

  await run("/plugin available");
  await button("Install").first().tap();
  await page.getByText("Install for you (user scope)").tap();
  await button("Approve this install command and continue").tap();
  await button("Configure").tap();
  const configuration = page.getByLabel("Plugin configuration");
  // The present settings must have arrived before they are overwritten, or they might land on top
  // of the new text.
  await expect.poll(() => configuration.inputValue()).toContain("metres");
  await configuration.fill('{ "token": "secret-token" }');
  await button("Run").tap();
  await page.getByText("Saved").waitFor();
  expect(await phone.accessibilityFaults()).toEqual([]);
  await pressBack();

  await run("/memory");
  await button("Edit").tap();
  await page.getByLabel("Memory content").fill("Count from low water.");
  await button("Save").tap();
  await button("Confirm").tap();
  await page.getByText("Saved").waitFor();
  expect(String(await computer.home.read("tide-table/AGENTS.md"))).toBe("Count from low water.");

  // Joins printed lines, file contents and page storage; filtering them, instead of testing for a
  // match, makes a failure show the text that held a secret.
  const kept = [...phone.printed, ...(await phone.files()).values(), await phone.pageStorage()];
  expect(kept.filter((text) => /secret-(?:code|token)/.test(text))).toEqual([]);
});
