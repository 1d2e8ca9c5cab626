import { defineConfig } from "vitest/config";

/** Unit tests stand beside the files they test; whole-app tests in a real browser stand in tests/. */
export default defineConfig({
  envPrefix: "MOSSFERRY_",
  test: {
    projects: [
      {
        extends: true,
        test: { name: "unit", include: ["{engine,ui,page,emulators,tools}/**/*.test.{ts,tsx}"] },
      },
      {
        extends: true,
        test: {
          name: "app",
          include: ["tests/**/*.test.ts"],
          testTimeout: 60_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 20_000 } },
        },
      },
    ],
  },
});
