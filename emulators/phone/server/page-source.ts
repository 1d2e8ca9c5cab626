import { readFile } from "node:fs/promises";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { createServer } from "vite";
import { fileBelow, sendFile } from "./send-file.ts";

/** Where the app's page comes from. */
export interface PageSource {
  /** The page's document, as the app has it. */
  document(url: string): Promise<string>;
  /** Sends anything else that belongs to the page. */
  send(incoming: IncomingMessage, outgoing: ServerResponse): void;
  close(): Promise<void>;
}

const project = fileURLToPath(new URL("../../..", import.meta.url));

/**
 * What the page is made of. Nothing else of the project may be served: it holds the phones' keychains, and any program on
 * this machine can ask.
 */
const served = ["page", "engine", "ui", "node_modules"].map((name) => join(project, name));

/** The page as it is being written: changes appear at once. */
export const developmentPage = async (server: Server): Promise<PageSource> => {
  const folder = join(project, "page");
  const vite = await createServer({
    configFile: join(project, "vite.config.ts"),
    // Tests run in another environment, and would throw away what a running page has prepared.
    cacheDir: join(project, "node_modules/.vite", process.env.NODE_ENV ?? "development"),
    root: folder,
    appType: "custom",
    server: { middlewareMode: true, hmr: { server }, fs: { allow: served } },
  });
  return {
    document: async (url) => await vite.transformIndexHtml(url, await readFile(join(folder, "index.html"), "utf8")),
    send: (incoming, outgoing) => vite.middlewares(incoming, outgoing, () => void sendFile(null, outgoing)),
    close: () => vite.close(),
  };
};

/** The page as `npm run build` has left it. */
export const builtPage = (folder: string): PageSource => {
  const root = resolve(folder);
  return {
    document: () => readFile(join(root, "index.html"), "utf8"),
    send: (incoming, outgoing) => {
      const { pathname } = new URL(incoming.url ?? "/", "http://localhost");
      void sendFile(fileBelow(root, pathname), outgoing);
    },
    close: async () => undefined,
  };
};
