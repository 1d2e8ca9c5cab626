import type { RepositoryContent } from "./git-archive.ts";

/** A small program, with everything in it that an import has to leave out. */
export const sampleRepository: RepositoryContent = {
  "README.md": "# Ferry times (sample)\n\nTells when the next ferry leaves.\n",
  "src/timetable.ts": [
    "/** Minutes after midnight. */",
    "export const departures = [400, 460, 520];",
    "",
    "export const nextDeparture = (minute: number): number | undefined =>",
    "  departures.find((departure) => departure >= minute);",
    "",
  ].join("\n"),
  "src/渡轮.txt": "下一班渡轮\n",
  "bin/ferry": { content: "#!/bin/sh\nexec node src/timetable.ts\n", executable: true },
  latest: { linkTo: "src/timetable.ts" },
  "logo.png": { content: Uint8Array.from([0x89, 0x50, 0x4e, 0x47, 0, 1, 2, 3]) },
  ".env.production": "FERRY_KEY=only-a-sample\n",
  "node_modules/tide/index.js": "module.exports = 1;\n",
};
