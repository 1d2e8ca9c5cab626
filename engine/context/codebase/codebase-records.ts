import type { ExtractedFile } from "./archive/archive-text-files.ts";

/** A repository as it was when it was imported. */
export interface CodebaseWorkspace {
  readonly id: string;
  readonly name: string;
  readonly kind: "online";
  /** The repository's address; no two codebases have the same. */
  readonly source: string;
  /** The branch. */
  readonly revision: string;
  readonly createdAt: number;
  readonly fileCount: number;
  readonly totalBytes: number;
}

export interface CodebaseFile extends ExtractedFile {
  /** The codebase's id, ":" and the path. */
  readonly key: string;
  readonly workspaceId: string;
}

/** What the interface is shown of a codebase. */
export interface CodebaseWorkspaceView extends Pick<CodebaseWorkspace, "id" | "name" | "kind" | "source"> {
  readonly available: boolean;
}

/** How far an import is. One that finds its codebase here already goes from the first phase to the last. */
export interface CodebaseImportPhase {
  readonly phase: "connecting" | "checking-snapshot" | "cloning" | "checking-readable" | "finalizing";
}
