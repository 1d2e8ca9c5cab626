import type { CodebaseImportPhase, CodebaseWorkspaceView } from "#engine/context/codebase/codebase-records.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { type AppState, initialAppState } from "../app-state.ts";
import { appStore, setBanner } from "../app-store.ts";
import { cleanErrorMessage } from "../error-text.ts";
import { type StoreSession, storeSession } from "../store-session.ts";

/** Imports a public repository for the next message. A failure shows in the banner. */
export const importOnlineCodebase = async (source: string): Promise<void> => {
  const session = storeSession();
  const isStillWanted = session.codebaseImports.begin();
  const requestId = newId();
  startOnlineCodebaseImport(requestId, source);
  try {
    const { workspace, errors, created } = await api.attachment.readOnlineCodebase(source, (progress) =>
      updateOnlineCodebaseImport(requestId, progress),
    );
    if (session.ended) return;
    if (!workspace) setBanner(errors.join("\n"));
    else if (isStillWanted()) addPendingCodebase(workspace);
    else if (created) await api.codebase.releaseWorkspace(workspace.id);
  } catch (error) {
    if (!session.ended) setBanner(cleanErrorMessage(error));
  } finally {
    clearOnlineCodebaseImport(requestId);
  }
};

/** Why the last one failed is no news any more, and would seem to be said of this one. */
const startOnlineCodebaseImport = (requestId: string, source: string): void =>
  appStore.setState({ banner: null, onlineCodebaseImport: { requestId, source, progress: { phase: "connecting" } } });

/** Another import may have begun meanwhile, and is then the one that shows. */
const updateOnlineCodebaseImport = (requestId: string, progress: CodebaseImportPhase): void =>
  appStore.setState(({ onlineCodebaseImport: shown }) =>
    shown?.requestId === requestId ? { onlineCodebaseImport: { ...shown, progress } } : {},
  );

const clearOnlineCodebaseImport = (requestId: string): void =>
  appStore.setState(({ onlineCodebaseImport: shown }) =>
    shown?.requestId === requestId ? { onlineCodebaseImport: null } : {},
  );

const addPendingCodebase = (codebase: CodebaseWorkspaceView): void =>
  appStore.setState(({ activeCodebases, pendingCodebases }) =>
    [...activeCodebases, ...pendingCodebases].some(({ id }) => id === codebase.id)
      ? {}
      : { pendingCodebases: [...pendingCodebases, codebase] },
  );

/** For another conversation, which begins without any. */
export const dropPendingCodebases = ({ codebaseImports }: StoreSession): Partial<AppState> => {
  codebaseImports.invalidate();
  return { pendingCodebases: initialAppState.pendingCodebases };
};

/** They have gone with a message: the canvas uses them now. */
export const activateCodebases = (canvasId: string, sent: readonly CodebaseWorkspaceView[]): void => {
  const { currentCanvasId, activeCodebases, pendingCodebases } = appStore.getState();
  if (sent.length === 0 || currentCanvasId !== canvasId) return;
  const isSent = ({ id }: CodebaseWorkspaceView): boolean => sent.some((codebase) => codebase.id === id);
  appStore.setState({
    activeCodebases: [...activeCodebases.filter((codebase) => !isSent(codebase)), ...sent],
    pendingCodebases: pendingCodebases.filter((codebase) => !isSent(codebase)),
  });
};

/** Takes one from the next message, or from the open canvas. A failure shows in the banner. */
export const removeCodebase = async (codebaseId: string): Promise<void> => {
  const session = storeSession();
  const { currentCanvasId, pendingCodebases } = appStore.getState();
  try {
    if (pendingCodebases.some(({ id }) => id === codebaseId)) {
      await api.codebase.releaseWorkspace(codebaseId);
      if (session.ended) return;
      appStore.setState((state) => ({
        pendingCodebases: state.pendingCodebases.filter(({ id }) => id !== codebaseId),
      }));
    } else if (currentCanvasId !== null) {
      const activeCodebases = await api.codebase.detachFromCanvas(currentCanvasId, codebaseId);
      if (session.ended || appStore.getState().currentCanvasId !== currentCanvasId) return;
      // A load on its way may still bring it.
      session.canvasLoadRequests.outdate(currentCanvasId);
      appStore.setState({ activeCodebases });
    }
  } catch (error) {
    if (!session.ended) setBanner(cleanErrorMessage(error));
  }
};
