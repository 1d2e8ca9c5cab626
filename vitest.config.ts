import { defineConfig } from "vitest/config";

/** These limits only end what hangs. No test may fail because the machine is slow, so none sets a lower one. */
const limits = { testTimeout: 1_200_000, hookTimeout: 1_200_000, expect: { poll: { timeout: 240_000 } } };

/** Unit tests stand beside the files they test; whole-app tests in a real browser stand in tests/. */
export default defineConfig({
  envPrefix: "MOSSFERRY_",
  test: {
    projects: [
      {
        extends: true,
        test: {
          name: "unit",
          include: ["{engine,ui,page,emulators,tools}/**/*.test.{ts,tsx}"],
          setupFiles: "tests/wait-timeouts.ts",
          // A process for each file would cost half as much again.
          pool: "threads",
          ...limits,
        },
      },
      {
        extends: true,
        test: { name: "app", include: ["tests/**/*.test.ts"], globalSetup: "tests/built-page.ts", ...limits },
      },
    ],
  },
});
