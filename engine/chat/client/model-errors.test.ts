/*
 * Checks what a failed model call is told as, and how refusals are recognised by their wording.
 * The errors are built by hand, so nothing is asked over the network. The first three tests go
 * through mapModelError, which looks for a stop first, then for code that did not load, then for
 * the proxy's codes, and gives the generic message to what is left here.
 */
import { expect, test } from "vitest";
import { genericModelErrorMessage } from "#engine/language/failures/turn-failures.ts";
import { isThinkingRejection, mapModelError, saysToolsUnsupported } from "./model-errors.ts";

const budget = "账号剩余额度不足或有请求正在结算。";
const answered = (statusCode: number, data: unknown) => Object.assign(new Error("Refused"), { statusCode, data });

test("the proxy's codes are found wherever they stand, and only with their status", () => {
  const code = { error: { code: "ACCOUNT_BUDGET_EXCEEDED" } };
  const looped: { cause?: unknown } = {};
  // The search must end even on an error that is its own cause: collectErrorTexts remembers what
  // it has visited, and errorStatus stops at a fixed depth.
  looped.cause = looped;
  for (const [error, message] of [
    [answered(402, code), budget],
    [new Error("Gave up", { cause: answered(402, "ACCOUNT_BUDGET_EXCEEDED") }), budget],
    [Object.assign(new Error("HTTP 402"), { status: 402, detail: "ACCOUNT_BUDGET_EXCEEDED" }), budget],
    [answered(402, {}), genericModelErrorMessage],
    [answered(400, code), genericModelErrorMessage],
    [looped, genericModelErrorMessage],
    [undefined, genericModelErrorMessage],
  ] as const) {
    const told = mapModelError(error);
    expect(told.message).toBe(message);
    // A cause would carry the vendor's words along behind the fixed text.
    expect(told.cause).toBeUndefined();
  }
});

test("a library that did not come is not blamed on the provider", () => {
  const missing = new TypeError("Failed to fetch dynamically imported module: https://localhost/assets/model-run.js");
  expect(mapModelError(missing)).toBe(missing);
  expect(mapModelError(new TypeError("Failed to fetch")).message).toBe(genericModelErrorMessage);
});

test("whoever stopped the call reads of the stop, whatever failed", () => {
  const stopped = { name: "AbortError", message: "aborted" };
  expect(mapModelError(answered(402, {}), { abortSignal: AbortSignal.abort() })).toMatchObject(stopped);
  expect(mapModelError(new DOMException("Stopped by the user", "AbortError"))).toMatchObject(stopped);
});

// Apart from the proxy's one fixed sentence, a text must name the option and hold a word of
// refusal. "Took too long" refuses nothing, and "rethinking" is not the whole word.
test.each([
  ["Unrecognized request argument supplied: thinking", true, false],
  ["该模型不支持深度思考", true, false],
  ["The upstream model request failed", true, false],
  ["tools are not  supported by this model", false, true],
  ["Unknown tool type: web_search", false, true],
  ["thinking took too long", false, false],
  ["rethinking is unsupported", false, false],
])("%j refuses thinking: %j, tools: %j", (text, thinking, tools) => {
  expect([isThinkingRejection(text), saysToolsUnsupported(text)]).toEqual([thinking, tools]);
});
