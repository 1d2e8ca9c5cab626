import { expect, test, vi } from "vitest";
import { EventHub } from "./event-hub.ts";

test("every listener hears an event in order of subscription, whatever the others do", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => undefined);
  const hub = new EventHub();
  const heard: string[] = [];
  const removeSecond = hub.on("nodeDelta", ({ chunk }) => heard.push(`second ${chunk}`));
  removeSecond();
  const note = ({ chunk }: { readonly chunk: string }): void => void heard.push(`twice ${chunk}`);
  const removeOnce = hub.on("nodeDelta", note);
  hub.on("nodeDelta", () => {
    removeOnce();
    throw new Error("a broken listener");
  });
  hub.on("nodeDelta", note);
  hub.on("nodeReasoningDelta", () => heard.push("another event"));

  hub.emit("nodeDelta", { nodeId: "card", chunk: "1", textSoFar: "1" });
  hub.emit("nodeDelta", { nodeId: "card", chunk: "2", textSoFar: "12" });

  expect(heard).toEqual(["twice 1", "twice 1", "twice 2"]);
  expect(log.mock.calls).toEqual(Array(2).fill([expect.stringContaining("nodeDelta"), new Error("a broken listener")]));
});
