import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { ObjectDatabase } from "#engine/platform/object-database.ts";
import { createSerialQueue } from "#engine/shared/async.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { isUuid, newId } from "#engine/shared/identifiers.ts";
import { slicesByWeight } from "#engine/shared/slices.ts";
import { compareCodeUnits } from "#engine/shared/text-order.ts";
import type { ExtractedFile } from "./archive/archive-text-files.ts";
import type {
  CodebaseFile,
  CodebaseImportPhase,
  CodebaseWorkspace,
  CodebaseWorkspaceView,
} from "./codebase-records.ts";
import { CodebaseTables, createTables, listTables, tableNames } from "./codebase-tables.ts";
import type { RepositoryHttp } from "./hosts/repository-download.ts";
import type { RepositorySource } from "./hosts/repository-source.ts";
import type { ModelTool } from "./model-tool.ts";
import type { CodebaseReader } from "./tools/tool-call.ts";

const maxCodebases = 20;

/** What is written at once, with so much for each file beside its text. Between two portions others get their turn. */
const portionBytes = mebibyte / 2;
const fileBytes = portionBytes / 100;

/**
 * Snapshots of public repositories, and which canvases use them. One that no canvas uses any more is deleted. All accounts
 * of the phone share the database.
 */
export class CodebaseStore implements CodebaseReader {
  readonly #http: RepositoryHttp;
  readonly #database = new ObjectDatabase({
    name: "mossferry-codebases",
    upgrade: createTables,
    openFailure: failureText(codebaseFailures.storageNotOpened),
    persistent: true,
  });
  readonly #changes = createSerialQueue();
  /** Apart from the changes: an import may take minutes, and a deletion must not wait for it. */
  readonly #imports = createSerialQueue();

  constructor(http: RepositoryHttp) {
    this.#http = http;
  }

  /**
   * Deletes what was imported for a message that never left. Only for the start of the app: later, somebody may still be
   * writing that message, on any account.
   */
  initialize(): Promise<void> {
    // No import may be under way: its files are not used yet.
    return this.#imports(() => this.#change((tables) => tables.deleteUnusedWorkspaces()));
  }

  /** Imports a repository, unless it is here already: a snapshot never changes. */
  async registerOnline(
    address: string,
    onPhase: (phase: CodebaseImportPhase) => void = () => undefined,
  ): Promise<CodebaseWorkspaceView> {
    const report = (phase: CodebaseImportPhase["phase"]): void =>
      void attemptAction("报告 Codebase 导入进度", () => onPhase({ phase }));
    report("connecting");
    return await this.#imports(async () => {
      const { parseRepositoryUrl } = await import("./hosts/repository-source.ts");
      const source = parseRepositoryUrl(address);
      const known = await this.#read((tables) => tables.workspaceFrom(source.source));
      const workspace = known ?? (await this.#download(source, report));
      if (known) report("finalizing");
      return toView(workspace);
    });
  }

  async listForCanvas(canvasId: string): Promise<readonly CodebaseWorkspaceView[]> {
    checkCanvasId(canvasId);
    const workspaces = await this.#read(
      async (tables) => {
        const ids = await tables.workspaceIdsOf(canvasId);
        return await Promise.all(ids.map((id) => tables.workspace(id)));
      },
      { from: listTables },
    );
    return workspaces.filter((workspace) => workspace !== undefined).map(toView);
  }

  /** Returns the ids that the canvas did not use before. */
  async attachToCanvas(canvasId: string, ids: readonly string[]): Promise<readonly string[]> {
    checkCanvasId(canvasId);
    const wanted = distinctIds(ids);
    return await this.#change(async (tables) => {
      for (const id of wanted) requireAvailable(await tables.workspace(id));
      const used = await tables.workspaceIdsOf(canvasId);
      const added = wanted.filter((id) => !used.includes(id));
      for (const id of added) tables.bind(canvasId, id);
      return added;
    });
  }

  /** For a message that was not sent after all. The codebases stay for the next try. */
  async rollbackCanvasAttach(canvasId: string, ids: readonly string[]): Promise<void> {
    checkCanvasId(canvasId);
    const added = distinctIds(ids);
    if (added.length === 0) return;
    await this.#change((tables) => {
      for (const id of added) tables.unbind(canvasId, id);
    });
  }

  /** Returns what the canvas still uses. */
  async detachFromCanvas(canvasId: string, workspaceId: string): Promise<readonly CodebaseWorkspaceView[]> {
    checkCanvasId(canvasId);
    checkId(workspaceId);
    await this.#change(async (tables) => {
      tables.unbind(canvasId, workspaceId);
      await tables.deleteIfUnused(workspaceId);
    });
    return await this.listForCanvas(canvasId);
  }

  /** For a canvas that is gone. */
  async detachCanvas(canvasId: string): Promise<void> {
    checkCanvasId(canvasId);
    await this.#change(async (tables) => {
      for (const id of await tables.workspaceIdsOf(canvasId)) {
        tables.unbind(canvasId, id);
        await tables.deleteIfUnused(id);
      }
    });
  }

  /** For an import that the user does not want after all. A canvas may use it all the same. */
  async releaseWorkspace(workspaceId: string): Promise<void> {
    checkId(workspaceId);
    await this.#change((tables) => tables.deleteIfUnused(workspaceId));
  }

  /** Fails for an id that cannot be used. */
  async validateWorkspaceIds(ids: readonly string[]): Promise<void> {
    for (const id of distinctIds(ids)) await this.requireWorkspace(id);
  }

  async requireWorkspace(workspaceId: string): Promise<CodebaseWorkspace> {
    checkId(workspaceId);
    return requireAvailable(await this.#read((tables) => tables.workspace(workspaceId)));
  }

  async pathsForWorkspace(workspaceId: string): Promise<readonly string[]> {
    const paths = await this.#read((tables) => tables.filePaths(workspaceId));
    return paths.toSorted(compareCodeUnits);
  }

  fileOf(workspaceId: string, path: string): Promise<CodebaseFile | undefined> {
    return this.#read((tables) => tables.file(workspaceId, path));
  }

  visitWorkspaceFiles(workspaceId: string, scope: string, visit: (file: CodebaseFile) => boolean): Promise<void> {
    // A visitor counts what it sees, so it must not begin again.
    return this.#read((tables) => tables.visitFiles(workspaceId, scope, visit), { repeatable: false });
  }

  async toolsForCanvas(canvasId: string): Promise<readonly ModelTool[]> {
    const available = await this.#availableFor(canvasId);
    if (available.length === 0) return [];
    const { createCodebaseTools } = await import("./tools/codebase-tools.ts");
    return createCodebaseTools(available, this);
  }

  /** What a model is told of the canvas's codebases; empty without any. */
  async systemContextForCanvas(canvasId: string): Promise<string> {
    const available = await this.#availableFor(canvasId);
    if (available.length === 0) return "";
    const { describeCodebases } = await import("./tools/codebase-tools.ts");
    return describeCodebases(available);
  }

  async #availableFor(canvasId: string): Promise<readonly CodebaseWorkspaceView[]> {
    return (await this.listForCanvas(canvasId)).filter(({ available }) => available);
  }

  async #download(
    source: RepositorySource,
    report: (phase: CodebaseImportPhase["phase"]) => void,
  ): Promise<CodebaseWorkspace> {
    const { fetchArchive, fetchMetadata } = await import("./hosts/repository-download.ts");
    const { extractTextFiles } = await import("./archive/archive-text-files.ts");
    const { branch, revision } = await fetchMetadata(source, this.#http);
    report("checking-snapshot");
    report("cloning");
    const archive = await fetchArchive(source, branch, this.#http);
    report("checking-readable");
    const files = await extractTextFiles(archive);
    report("finalizing");
    return await this.#save(source, revision, files);
  }

  /** All of it or, when it fails, nothing. The files come first, and count for nothing until their codebase is listed. */
  async #save(
    { source, name }: RepositorySource,
    revision: string,
    files: readonly ExtractedFile[],
  ): Promise<CodebaseWorkspace> {
    const totalBytes = files.reduce((sum, { size }) => sum + size, 0);
    const workspace: CodebaseWorkspace = {
      id: newId(),
      name,
      kind: "online",
      source,
      revision,
      createdAt: Date.now(),
      fileCount: files.length,
      totalBytes,
    };
    try {
      for (const portion of slicesByWeight(files, ({ size }) => size + fileBytes, portionBytes)) {
        await this.#change((tables) => tables.addFiles(workspace.id, portion), ["files"]);
      }
      return await this.#change(async (tables) => {
        // Another account may have imported the same meanwhile.
        const known = await tables.workspaceFrom(source);
        if (known) tables.deleteFiles(workspace.id);
        else tables.addWorkspace(workspace);
        return known ?? workspace;
      });
    } catch (error) {
      await attemptAction("删除未完成的 Codebase", () => this.#change((tables) => tables.deleteFiles(workspace.id)));
      const isFull = error instanceof Error && error.name === "QuotaExceededError";
      throw isFull ? createError(codebaseFailures.storageFull) : error;
    }
  }

  #change<Result>(
    body: (tables: CodebaseTables) => Result | Promise<Result>,
    within: TableNames = tableNames,
  ): Promise<Result> {
    return this.#changes(() =>
      this.#database.transaction(within, "readwrite", (transaction) => body(new CodebaseTables(transaction))),
    );
  }

  #read<Result>(
    body: (tables: CodebaseTables) => Promise<Result>,
    { from = tableNames, ...options }: { readonly from?: TableNames; readonly repeatable?: boolean } = {},
  ): Promise<Result> {
    return this.#database.transaction(
      from,
      "readonly",
      (transaction) => body(new CodebaseTables(transaction)),
      options,
    );
  }
}

type TableNames = readonly (typeof tableNames)[number][];

const toView = ({ id, name, kind, source, fileCount }: CodebaseWorkspace): CodebaseWorkspaceView => ({
  id,
  name,
  kind,
  source,
  available: fileCount > 0,
});

const requireAvailable = (workspace: CodebaseWorkspace | undefined): CodebaseWorkspace => {
  if (!workspace || workspace.fileCount === 0) throw createError(codebaseFailures.unavailable);
  return workspace;
};

const checkCanvasId = (canvasId: string): void => {
  if (!isUuid(canvasId)) throw createError(codebaseFailures.canvasIdInvalid);
};

const checkId = (workspaceId: string): void => {
  if (!isUuid(workspaceId)) throw createError(codebaseFailures.idInvalid);
};

const distinctIds = (ids: readonly string[]): readonly string[] => {
  if (ids.length > maxCodebases) throw createError(codebaseFailures.tooManyCodebases);
  const distinct = [...new Set(ids)];
  distinct.forEach(checkId);
  return distinct;
};
