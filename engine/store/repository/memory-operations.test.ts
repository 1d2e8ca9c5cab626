import { expect, test } from "vitest";
import { openRepository } from "../testing/open-repository.ts";
import { sampleCanvas, sampleNode } from "../testing/sample-records.ts";

const open = () =>
  openRepository({
    canvases: [sampleCanvas(), sampleCanvas({ id: "other" })],
    nodes: [sampleNode(), sampleNode({ id: "failed", status: "error" })],
  });

test("each change of a memory is a new version, and the older one is refused", async () => {
  const { repository } = await open();
  const first = await repository.addMemory("canvas", { text: " Likes tea " });
  await repository.updateMemory(first.id, { text: "Likes coffee" });
  await expect(repository.updateMemory(first.id, { text: "Likes milk" })).rejects.toThrow("记忆版本已变化，请刷新");
  const [second] = await repository.listMemories("canvas");
  expect(second).toMatchObject({ content: "Likes coffee", sourceCanvasId: "canvas" });
  await repository.deleteMemory(second?.id ?? "");
  expect(await repository.listMemories()).toEqual([]);
  expect(await repository.countMemories("canvas")).toBe(3);
});

test("a long memory needs a summary of its own", async () => {
  const { repository } = await open();
  const text = "x".repeat(500);
  await expect(repository.addMemory("canvas", { text: text })).rejects.toThrow("at most 300 characters");
  await expect(repository.addMemory("canvas", { text: "short", summary: "" })).rejects.toThrow(
    "at most 300 characters",
  );
  await expect(repository.addMemory("canvas", { text: " " })).rejects.toThrow("记忆内容不能为空");
  await expect(repository.addMemory("canvas", { text: "text", sourceNodeId: "elsewhere" })).rejects.toThrow(
    "记忆来源方框不存在",
  );
  expect(await repository.addMemory("canvas", { text, summary: "Many letters" })).toMatchObject({ content: text });
});

test("memories of projects and of the user count on every canvas and outlive a clearing", async () => {
  const { repository } = await open();
  await repository.addMemory("canvas", { text: "Here" });
  await repository.addMemory("other", { text: "There" });
  await repository.appendBranchMemory("card", { text: "Of the project", scope: "project", project: " Tides " });
  await repository.appendBranchMemory("card", { text: "Of the user", scope: "user" });
  const contents = async (canvasId: string) => (await repository.listMemories(canvasId)).map(({ content }) => content);
  expect(await contents("canvas")).toEqual(["Here", "Of the project", "Of the user"]);
  await repository.clearMemories("canvas");
  expect(await contents("canvas")).toEqual(["Of the project", "Of the user"]);
  expect(await contents("other")).toEqual(["There", "Of the project", "Of the user"]);
  expect((await repository.memoryCandidates("other", "tides and users")).map(({ content }) => content)).toEqual([
    "Of the project",
  ]);
});

test("what the app remembers by itself is dropped when its ground has changed", async () => {
  const { repository, state } = await open();
  await repository.appendBranchMemory("card", { text: "First" });
  const [first] = await repository.listBranchMemories("card");
  await repository.appendBranchMemory("card", { text: "Second", baseId: first?.id, scope: "user" });
  const { memories } = await state();
  await repository.appendBranchMemory("card", { text: "Third", baseId: first?.id });
  await repository.appendBranchMemory("failed", { text: "Text" });
  await repository.appendBranchMemory("card", { text: " " });
  await repository.appendBranchMemory("card", { text: "", deleted: true });
  await repository.appendBranchMemory("card", { text: "Text", scope: "project", project: " " });
  expect((await state()).memories).toBe(memories);
  expect(memories.map(({ branchJson }) => JSON.parse(branchJson ?? ""))).toMatchObject([
    { version: 1, scope: "canvas" },
    { version: 2, scope: "canvas" },
  ]);
});
