import { fileURLToPath } from "node:url";
import { build, defineConfig, type Plugin } from "vite";

const pageFolder = fileURLToPath(new URL("page", import.meta.url));
const target = ["chrome111", "safari16.4", "ios16.4"];
/** The oldest web views into which the native shells can be installed. There the first page at least says what is wrong. */
const bootTarget = ["chrome60", "ios15"];

/** Scripts that must run before the page is drawn are compiled into the page itself, each with all it imports. */
const inlineBootScripts = (): Plugin => ({
  name: "inline-boot-scripts",
  transformIndexHtml: {
    order: "pre",
    handler: async (page) => {
      const [before = "", ...rest] = page.split(/<script src="(.+?\.ts)"><\/script>/);
      let html = before;
      for (let index = 0; index < rest.length; index += 2) {
        html += `<script>${await compileBootScript(`${pageFolder}/${rest[index]}`)}</script>${rest[index + 1]}`;
      }
      return html;
    },
  },
});

const compileBootScript = async (file: string): Promise<string> => {
  const result = await build({
    configFile: false,
    logLevel: "warn",
    build: { write: false, target: bootTarget, rolldownOptions: { input: file, output: { format: "iife" } } },
  });
  const chunk = "output" in result ? result.output[0] : Array.isArray(result) ? result[0]?.output[0] : undefined;
  if (!chunk) throw new Error(`No script came of ${file}`);
  return chunk.code.trim();
};

/** The formulas' style sheet names each font in three formats. Every web view that runs the app reads the first. */
const woff2FontsOnly = {
  postcssPlugin: "woff2-fonts-only",
  Once: (sheet: { walkDecls(name: string, visit: (declaration: { value: string }) => void): void }): void =>
    sheet.walkDecls("src", (source) => {
      source.value = source.value.split(",").find((file) => file.includes(".woff2")) ?? source.value;
    }),
};

/**
 * The canvas library comes as one file that names each component for debugging and then wraps it. Both may have effects for
 * all that a bundler knows, so it would keep the components that nobody uses.
 */
const unusedCanvasParts = (): Plugin => ({
  name: "unused-canvas-parts",
  transform: {
    filter: { id: /@xyflow\/react\/dist\/index\.js$/ },
    handler: (code) => {
      const named = /([\w$]+)\.displayName=`\w+`;(const|var) ([\w$]+)=([\w$]+)\(\1\)/g;
      const marked = code.replace(named, "$2 $3=/* @__PURE__ */$4($1)");
      if (marked === code)
        throw new Error("The canvas library names its components in another way now: adapt the pattern.");
      return { code: marked, map: null };
    },
  },
});

export default defineConfig({
  root: "page",
  publicDir: false,
  base: "./",
  envDir: "..",
  envPrefix: "MOSSFERRY_",
  plugins: [inlineBootScripts(), unusedCanvasParts()],
  css: { postcss: { plugins: [woff2FontsOnly] } },
  build: {
    outDir: "../dist",
    emptyOutDir: true,
    target,
    // In kB. The interface is one file, since the first screen needs nearly all of it.
    chunkSizeWarningLimit: 800,
    // Libraries mark their files for servers that render components. This page has none.
    rolldownOptions: { checks: { moduleLevelDirective: false } },
  },
});
