import type { MemoryView } from "#engine/store/records/record-views.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";

export type MemoryApi = ReturnType<typeof createMemoryApi>;

export const createMemoryApi = ({ repo }: Pick<WorkspaceServices, "repo">) => ({
  /** What counts for chats on the canvas. */
  list: (canvasId: string): Promise<readonly MemoryView[]> => repo.listMemories(canvasId),

  add: (canvasId: string, content: string, summary?: string): Promise<MemoryView> =>
    repo.addMemory(canvasId, { text: content, summary }),

  update: (memoryId: string, content: string, canvasId?: string, summary?: string): Promise<void> =>
    repo.updateMemory(memoryId, { text: content, canvasId, summary }),

  delete: (memoryId: string, canvasId: string): Promise<void> => repo.deleteMemory(memoryId, canvasId),

  clear: (canvasId: string): Promise<void> => repo.clearMemories(canvasId),
});
