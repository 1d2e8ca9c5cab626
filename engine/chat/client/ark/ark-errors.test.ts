import { expect, test, vi } from "vitest";
import { readArkHttpError, summarizeErrorBody } from "./ark-errors.ts";

test.each([
  ["<html>Bad gateway</html>", "<html>Bad gateway</html>"],
  ['"overloaded"', "overloaded"],
  ["[1]", ""],
  [{ error: "no budget", code: "OUTER" }, "no budget OUTER"],
  [
    { error: { type: "t", param: "p", code: "INNER", message: "no budget", more: 1 }, code: "OUTER" },
    "no budget INNER p t OUTER",
  ],
  [{ message: "no budget", code: "PLAIN" }, "no budget PLAIN"],
  [{ error: null, code: 7 }, ""],
])("the error body %j says %j", (body, summary) => {
  expect(summarizeErrorBody(typeof body === "string" ? body : JSON.stringify(body))).toBe(summary);
});

test("only the beginning of an error body is read, and a broken one as far as it came", async () => {
  const cancel = vi.fn();
  const bodyOf = (next: (controller: ReadableStreamDefaultController<Uint8Array>) => void) =>
    new ReadableStream<Uint8Array>({ pull: next, cancel }, { highWaterMark: 0 });
  const endless = bodyOf((controller) => controller.enqueue(new TextEncoder().encode("潮".repeat(500))));
  const { status, detail } = await readArkHttpError(new Response(endless, { status: 500 }), "failed");
  expect([status, detail]).toEqual([500, "潮".repeat(1_333)]);
  expect(cancel).toHaveBeenCalled();

  let pieces = 0;
  const broken = bodyOf((controller) => {
    pieces += 1;
    if (pieces === 1) controller.enqueue(new TextEncoder().encode("no bud"));
    else controller.error(new Error("The connection was closed"));
  });
  expect((await readArkHttpError(new Response(broken, { status: 402 }), "failed")).detail).toBe("no bud");
});
