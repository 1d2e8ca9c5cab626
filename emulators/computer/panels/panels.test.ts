/*
 * Checks that answers follow from earlier requests to the same panels, and that button labels
 * follow the language. Both tests share one home folder, but each creates its own panels, so
 * switches do not carry over.
 */
import { expect, test } from "vitest";
import type { Language } from "#engine/shared/language-choice.ts";
import { HomeFolder, projectPath } from "../home/home-folder.ts";
import { createClaudePanels } from "./claude-panels.ts";
import { createCodexPanels } from "./codex-panels.ts";

const home = await HomeFolder.untouched();

test("whoever calls a sign-in off is not signed in, and a look at a task's output leaves the list", async () => {
  const ask = createClaudePanels(home);
  const signIn = (action: string) => ask({ name: "mcp", action, target: "archive" }, projectPath);
  await signIn("login");
  const needsSignIn = { items: expect.arrayContaining([expect.objectContaining({ status: "needs-auth" })]) };
  // The first question after "login"; the third would complete it.
  expect(await signIn("login-status")).toMatchObject({ ...needsSignIn, loginId: "archive", loginDone: false });
  expect(await signIn("login-cancel")).toEqual(needsSignIn);
  // Three questions would have completed the sign-in, had it not been called off.
  for (const _ of ["once", "twice", "three times"]) expect(await signIn("login-status")).toEqual(needsSignIn);
  await signIn("login");
  expect(await signIn("login-submit")).toMatchObject({ loginDone: true });

  const output = await ask({ name: "tasks", action: "output", target: "watch" }, projectPath);
  expect(output).toMatchObject({ items: [{ id: "watch" }], text: expect.stringContaining("3.1 m") });
});

test.each<[Language, string, string]>([
  ["en", "Trust", "Import"],
  ["zh-CN", "信任", "导入"],
])("the buttons of Codex's panels speak %s", async (language, ...labels) => {
  const ask = createCodexPanels(home);
  // In the order of the labels in each row: the hook is untrusted and offers "Trust", the import
  // is pending and offers "Import".
  const panels = (["hooks", "import"] as const).map((command) =>
    ask({ command, language }, { directory: projectPath, isOdd: false }),
  );
  expect(await Promise.all(panels)).toMatchObject(labels.map((label) => ({ items: [{ actions: [{ label }] }] })));
});
