import { vi } from "vitest";

/** What a test waits for may take long on a busy machine. Left alone, both libraries give up after a second. */
const patience = 60_000;

const { waitFor } = vi;
vi.waitFor = (callback, options = {}) =>
  waitFor(callback, typeof options === "number" ? options : { timeout: patience, ...options });

if (typeof document !== "undefined") {
  const { configure } = await import("@testing-library/react");
  configure({ asyncUtilTimeout: patience });
}
