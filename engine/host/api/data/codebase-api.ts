import type { CodebaseWorkspaceView } from "#engine/context/codebase/codebase-records.ts";
import { warnActionFailed } from "#engine/shared/attempt-action.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";

export type CodebaseApi = ReturnType<typeof createCodebaseApi>;

export const createCodebaseApi = ({ codebases }: Pick<WorkspaceServices, "codebases">) => ({
  /** Empty when they cannot be read: the canvas opens all the same. */
  listForCanvas: async (canvasId: string): Promise<readonly CodebaseWorkspaceView[]> => {
    try {
      return await codebases.listForCanvas(canvasId);
    } catch (error) {
      warnActionFailed("读取移动端 Codebase 列表", error);
      return [];
    }
  },

  /** Returns what the canvas still uses. */
  detachFromCanvas: (canvasId: string, workspaceId: string): Promise<readonly CodebaseWorkspaceView[]> =>
    codebases.detachFromCanvas(canvasId, workspaceId),

  /** Deletes one that was imported and is used nowhere. */
  releaseWorkspace: (workspaceId: string): Promise<void> => codebases.releaseWorkspace(workspaceId),
});
