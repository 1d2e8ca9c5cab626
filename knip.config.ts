import type { KnipConfig } from "knip";

/** What `npm run check` reports as used by nobody: files, exports and packages. */
export default {
  entry: [
    "page/main.ts",
    "tools/*.{ts,mjs}",
    "bench/*.ts",
    "{bench,tests}/**/*page*/main.ts",
    "bench/**/*-page.{ts,tsx}",
  ],
  project: ["{page,engine,ui,emulators,tests,bench,tools}/**/*.{ts,tsx,mjs}"],
  ignoreExportsUsedInFile: { interface: true, type: true },
  // The emulated phone reads the bridge's scripts out of these packages.
  ignoreDependencies: ["@capacitor/android", "@capacitor/ios"],
  ignoreBinaries: ["apt-get", "Xvfb", "WebKitWebDriver"],
  ignoreIssues: {
    // Two addresses that are the same today.
    "engine/shared/build-settings.ts": ["exports", "duplicates"],
  },
} satisfies KnipConfig;
