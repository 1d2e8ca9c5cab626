import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { extname } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { build, type InlineConfig, type Rolldown } from "vite";

/** An answer in so many equal pieces, evenly over the seconds. */
export interface AnswerShape {
  readonly pieces: number;
  readonly piece: string;
  readonly seconds: number;
}

/** One address with the built app, the benchmark's own script and a vendor whose models are named by their `AnswerShape`. */
export interface BenchSite {
  readonly url: string;
  /** The app's scripts that were asked for so far. */
  readonly loaded: readonly Rolldown.OutputChunk[];
  close(): void;
}

export const openBenchSite = async (): Promise<BenchSite> => {
  const app = await buildFiles({});
  const input = fileURLToPath(new URL("browser-page.ts", import.meta.url));
  const script = await buildFiles({
    configFile: false,
    build: { target: "esnext", rolldownOptions: { input, output: { entryFileNames: "bench.js" } } },
  });
  const loaded: Rolldown.OutputChunk[] = [];
  const server = createServer(async (request, response) => {
    if (request.method === "POST") {
      const { model } = JSON.parse(Buffer.concat(await request.toArray()).toString());
      return streamAnswer(JSON.parse(model), response);
    }
    const path = request.url?.slice(1) ?? "";
    const file = [...app, ...script].find(({ fileName }) => fileName === path);
    if (file?.type === "chunk" && app.includes(file)) loaded.push(file);
    response.writeHead(200, { "content-type": contentTypes[extname(path)] ?? "text/html", ...fineClock });
    response.end(file?.type === "chunk" ? file.code : (file?.source ?? "<!doctype html>"));
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  return { url: `http://localhost:${(server.address() as AddressInfo).port}`, loaded, close: () => server.close() };
};

const buildFiles = async (config: InlineConfig) => {
  const result = await build({ logLevel: "warn", ...config, build: { ...config.build, write: false } });
  return [result].flat().flatMap((part) => ("output" in part ? part.output : []));
};

const contentTypes: Readonly<Record<string, string>> = { ".js": "text/javascript", ".css": "text/css" };

/** Without these, the page's clock goes in steps of 0.1 ms. */
const fineClock = { "cross-origin-opener-policy": "same-origin", "cross-origin-embedder-policy": "require-corp" };

const streamAnswer = async ({ pieces, piece, seconds }: AnswerShape, response: ServerResponse): Promise<void> => {
  const event = (choice: object): string =>
    `data: ${JSON.stringify({ id: "1", model: "m", choices: [{ index: 0, ...choice }] })}\n\n`;
  response.writeHead(200, { "content-type": "text/event-stream" }).flushHeaders();
  // No model answers at once: by then the page has done all that belongs to the request.
  await wait(30);
  const started = performance.now();
  for (let sent = 0; sent < pieces && !response.destroyed; sent += 1) {
    const early = started + (sent / pieces) * seconds * 1_000 - performance.now();
    if (early > 1) await wait(early);
    response.write(event({ delta: { content: piece } }));
  }
  response.end(event({ delta: {}, finish_reason: "stop" }));
};
