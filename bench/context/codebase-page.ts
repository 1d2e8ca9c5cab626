import { Uint8ArrayReader, Uint8ArrayWriter, ZipReader } from "@zip.js/zip.js/lib/zip-core-custom.js";
import { CodebaseStore } from "#engine/context/codebase/codebase-store.ts";
import { newId } from "#engine/shared/identifiers.ts";

// Runs in an empty page. The benchmark steers it from outside.

const canvasId = newId();
let archive = new Blob();

/** The browser keeps it outside the page's memory, and hands it over piece by piece as it would from a network. */
const loadArchive = async (): Promise<void> => {
  archive = await (await fetch("/archive.zip")).blob();
};

const openArchive = async (): Promise<Response> => new Response(archive.stream());

const store = new CodebaseStore({
  fetch: async (url) => (String(url).includes("zipball") ? openArchive() : Response.json({ default_branch: "main" })),
  interceptedTarget: () => "https://github.com/",
});

const timeOf = async (work: () => Promise<unknown>): Promise<number> => {
  const started = performance.now();
  await work();
  return performance.now() - started;
};

let imports = 0;

/** Leaves the codebase there. */
const timeImport = (): Promise<number> =>
  timeOf(async () => {
    imports += 1;
    const { id } = await store.registerOnline(`https://github.com/sample/repository-${imports}`);
    await store.attachToCanvas(canvasId, [id]);
  });

/** How long the codebases of a canvas take at most to be read during an import. No canvas opens before that. */
const timeListing = async (): Promise<number> => {
  let isOver = false;
  const importing = timeImport().finally(() => {
    isOver = true;
  });
  let longest = 0;
  while (!isOver) longest = Math.max(longest, await timeOf(() => store.listForCanvas(canvasId)));
  await importing;
  return longest;
};

const removeAll = (): Promise<void> => store.detachCanvas(canvasId);

/** The same archive through the same library into a table, and nothing else. */
const timeBareImport = (): Promise<number> =>
  timeOf(async () => {
    const zip = new Uint8Array(await (await openArchive()).arrayBuffer());
    const files: { readonly path: string; readonly content: string }[] = [];
    for (const entry of await new ZipReader(new Uint8ArrayReader(zip), { useWebWorkers: false }).getEntries()) {
      if (entry.directory) continue;
      const bytes = await entry.getData(new Uint8ArrayWriter());
      files.push({ path: entry.filename, content: new TextDecoder().decode(bytes) });
    }
    const opening = indexedDB.open(newId(), 1);
    opening.onupgradeneeded = () => opening.result.createObjectStore("files", { keyPath: "path" });
    await new Promise((done) => opening.addEventListener("success", done));
    const transaction = opening.result.transaction("files", "readwrite");
    for (const file of files) transaction.objectStore("files").put(file);
    await new Promise((done) => transaction.addEventListener("complete", done));
    opening.result.close();
    indexedDB.deleteDatabase(opening.result.name);
  });

const timeTool = async (name: string, input: object): Promise<number> => {
  const tool = (await store.toolsForCanvas(canvasId)).find((known) => known.name === name);
  const [codebase] = await store.listForCanvas(canvasId);
  return await timeOf(async () => tool?.execute({ workspace_id: codebase?.id, ...input }, { cwd: "" }));
};

const codebaseBench = { loadArchive, timeImport, timeBareImport, timeListing, timeTool, removeAll };

export type CodebaseBench = typeof codebaseBench;

Object.assign(globalThis, { codebaseBench });
