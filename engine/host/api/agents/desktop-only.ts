import { desktopFailures } from "#engine/language/failures/desktop-failures.ts";
import { failureText } from "#engine/shared/failures.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";

const returns =
  <const Result>(result: Result) =>
  async (..._request: readonly unknown[]): Promise<Result> =>
    result;

const fails =
  (message: string) =>
  async (..._request: readonly unknown[]): Promise<never> => {
    throw new Error(message);
  };

const neverHappens =
  (_listener: (event: never) => void): Unsubscribe =>
  () =>
    undefined;

const agentStatus = returns({
  phase: "unavailable",
  accountLabel: null,
  planType: null,
  version: null,
  message: failureText(desktopFailures.codex),
  models: [],
  permissionMode: "workspace-write",
});

/**
 * What a phone returns where only the desktop edition can act, whatever it is asked with: the two share one interface. A
 * member that is missing altogether hides its feature there.
 */
export const desktopOnly = {
  attachment: {
    pickOffice: returns({
      files: [],
      errors: ["Office 导入暂仅支持桌面版 / Office import is currently desktop-only"],
    }),
    pickPaths: fails(failureText(desktopFailures.localPaths)),
    /** At once. */
    pathForFile: (_file: File): "" => "",
    pickLocalCodebase: returns({
      workspace: null,
      errors: [failureText(desktopFailures.localFolders)],
    }),
  },

  remoteAgent: {
    /** A phone never runs agents for other devices. */
    hostStatus: returns({
      supported: false,
      enabled: false,
      deviceId: null,
      name: "",
      canvasIds: [],
      error: null,
    }),
  },

  codex: {
    status: agentStatus,
    connect: agentStatus,
    disconnect: agentStatus,
    logout: agentStatus,
    startLogin: fails(failureText(desktopFailures.codex)),
    install: fails(failureText(desktopFailures.codexInstall)),
    getProxy: returns(""),
    setProxy: fails(failureText(desktopFailures.codexProxy)),
    getWorkingDirectory: returns({ locked: false, workspace: null }),
    listSessions: fails(failureText(desktopFailures.codexRead)),
    readSession: fails(failureText(desktopFailures.codexRead)),
    importSession: fails(failureText(desktopFailures.codexImport)),
    syncCanvasSession: returns(null),
    sessionSettings: returns(undefined),
    setSessionEffort: fails(failureText(desktopFailures.codexEffort)),
    setPermissionMode: fails(failureText(desktopFailures.codex)),
    resolveApproval: returns(undefined),
    commandPanel: fails(failureText(desktopFailures.computerFirst)),
    getGoal: returns(null),
    changeGoal: fails(failureText(desktopFailures.codexGoal)),
  },

  claudeCode: {
    status: returns({ available: false, message: failureText(desktopFailures.claudeComputer) }),
    connect: fails(failureText(desktopFailures.claudeSignIn)),
    cancelLogin: returns({ available: false }),
    disconnect: returns({ available: false, disconnected: true }),
    verifyConnection: fails(failureText(desktopFailures.claudeTest)),
    install: fails(failureText(desktopFailures.claudeInstall)),
    getProxy: returns(""),
    setProxy: fails(failureText(desktopFailures.claudeProxy)),
    getWorkingDirectory: returns({ locked: false, workspace: null, recentWorkspaces: [] }),
    setWorkingDirectory: fails(failureText(desktopFailures.claudeDirectory)),
    browse: fails(failureText(desktopFailures.computer)),
    session: returns(null),
  },

  update: {
    finalizeInstall: returns(undefined),
    confirmPortableUpdate: returns(undefined),
  },

  events: {
    onCodexUserMessage: neverHappens,
    onCodexQueuedNode: neverHappens,
    onNodeAgentActivity: neverHappens,
    onCodexStatus: neverHappens,
    onCodexApprovalRequested: neverHappens,
    onCodexApprovalResolved: neverHappens,
  },
} as const;
