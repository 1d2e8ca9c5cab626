import { vi } from "vitest";

/** A busy machine may be slow. By default both libraries give up after a second. */
const timeout = 240_000;

const { waitFor } = vi;
vi.waitFor = (callback, options = {}) =>
  waitFor(callback, typeof options === "number" ? options : { timeout, ...options });

if (typeof document !== "undefined") {
  const { configure } = await import("@testing-library/react");
  configure({ asyncUtilTimeout: timeout });
}
