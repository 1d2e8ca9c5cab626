import { desktopFailures } from "#engine/language/failures/desktop-failures.ts";
import { failureText } from "#engine/shared/failures.ts";

const answers =
  <const Answer>(answer: Answer) =>
  async (..._request: readonly unknown[]): Promise<Answer> =>
    answer;

const fails =
  (message: string) =>
  async (..._request: readonly unknown[]): Promise<never> => {
    throw new Error(message);
  };

const neverHappens =
  (_listener: (event: never) => void): (() => void) =>
  () =>
    undefined;

const agentStatus = answers({
  phase: "unavailable",
  accountLabel: null,
  planType: null,
  version: null,
  message: failureText(desktopFailures.codex),
  models: [],
  permissionMode: "workspace-write",
});

export type DesktopOnly = typeof desktopOnly;

/**
 * What a phone answers where only the desktop edition can act, whatever it is asked with: the two share one interface. A
 * member that is missing altogether hides its feature there.
 */
export const desktopOnly = {
  attachment: {
    pickOffice: answers({
      files: [],
      errors: ["Office 导入暂仅支持桌面版 / Office import is currently desktop-only"],
    }),
    pickPaths: fails(failureText(desktopFailures.localPaths)),
    /** At once. */
    pathForFile: (_file: File): "" => "",
    pickLocalCodebase: answers({
      workspace: null,
      errors: [failureText(desktopFailures.localFolders)],
    }),
  },

  remoteAgent: {
    /** A phone never runs agents for other devices. */
    hostStatus: answers({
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
    getProxy: answers(""),
    setProxy: fails(failureText(desktopFailures.codexProxy)),
    getWorkingDirectory: answers({ locked: false, workspace: null }),
    listSessions: fails(failureText(desktopFailures.codexRead)),
    readSession: fails(failureText(desktopFailures.codexRead)),
    importSession: fails(failureText(desktopFailures.codexImport)),
    syncCanvasSession: answers(null),
    sessionSettings: answers(undefined),
    setSessionEffort: fails(failureText(desktopFailures.codexEffort)),
    setPermissionMode: fails(failureText(desktopFailures.codex)),
    resolveApproval: answers(undefined),
    commandPanel: fails(failureText(desktopFailures.computerFirst)),
    getGoal: answers(null),
    changeGoal: fails(failureText(desktopFailures.codexGoal)),
  },

  claudeCode: {
    status: answers({ available: false, message: failureText(desktopFailures.claudeComputer) }),
    connect: fails(failureText(desktopFailures.claudeSignIn)),
    cancelLogin: answers({ available: false }),
    disconnect: answers({ available: false, disconnected: true }),
    verifyConnection: fails(failureText(desktopFailures.claudeTest)),
    install: fails(failureText(desktopFailures.claudeInstall)),
    getProxy: answers(""),
    setProxy: fails(failureText(desktopFailures.claudeProxy)),
    getWorkingDirectory: answers({ locked: false, workspace: null, recentWorkspaces: [] }),
    setWorkingDirectory: fails(failureText(desktopFailures.claudeDirectory)),
    browse: fails(failureText(desktopFailures.computer)),
    session: answers(null),
  },

  update: {
    finalizeInstall: answers(undefined),
    confirmPortableUpdate: answers(undefined),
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
