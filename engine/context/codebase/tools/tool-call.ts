import type { CodebaseFile, CodebaseWorkspace } from "../codebase-records.ts";
import type { ToolArguments } from "./tool-arguments.ts";

/** What the tools need of the store. */
export interface CodebaseReader {
  /** Fails for one that is gone. */
  requireWorkspace(workspaceId: string): Promise<CodebaseWorkspace>;
  /** In text order, and without reading any file. */
  pathsForWorkspace(workspaceId: string): Promise<readonly string[]>;
  fileOf(workspaceId: string, path: string): Promise<CodebaseFile | undefined>;
  /**
   * All files of the folder or file `scope`, and maybe a few beside it, by path, until the visitor has seen enough and
   * returns false.
   */
  visitWorkspaceFiles(workspaceId: string, scope: string, visit: (file: CodebaseFile) => boolean): Promise<void>;
}

/** One call of a tool, for a codebase that it may read. */
export interface ToolCall {
  readonly workspace: CodebaseWorkspace;
  readonly given: ToolArguments;
  readonly reader: CodebaseReader;
  /** To be called after each wait: fails once the answer was stopped. */
  readonly checkWanted: () => void;
}
