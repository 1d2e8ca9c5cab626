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
  message: "Codex Agent 目前仅支持桌面端",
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
    pickPaths: fails("Local path selection is only available on desktop"),
    /** At once. */
    pathForFile: (_file: File): "" => "",
    pickLocalCodebase: answers({
      workspace: null,
      errors: ["移动端暂不支持读取本地目录；请使用在线 Git URL，或在桌面版添加本地 Codebase"],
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
    startLogin: fails("Codex Agent 目前仅支持桌面端"),
    install: fails("Codex installation is available on desktop only"),
    getProxy: answers(""),
    setProxy: fails("Codex 代理仅支持桌面端"),
    getWorkingDirectory: answers({ locked: false, workspace: null }),
    listSessions: fails("Codex 会话读取仅支持桌面端"),
    readSession: fails("Codex 会话读取仅支持桌面端"),
    importSession: fails("Codex 会话导入仅支持桌面端"),
    syncCanvasSession: answers(null),
    sessionSettings: answers(undefined),
    setSessionEffort: fails("Codex is available on desktop only"),
    setPermissionMode: fails("Codex Agent 目前仅支持桌面端"),
    resolveApproval: answers(undefined),
    commandPanel: fails("Select an execution computer first"),
    getGoal: answers(null),
    changeGoal: fails("Codex Goal 仅支持桌面端"),
  },

  claudeCode: {
    status: answers({ available: false, message: "Select a computer to use Claude Code" }),
    connect: fails("Sign in to Claude Code on the execution computer"),
    cancelLogin: answers({ available: false }),
    disconnect: answers({ available: false, disconnected: true }),
    verifyConnection: fails("Test Claude Code on the execution computer"),
    install: fails("Install Claude Code on the execution computer"),
    getProxy: answers(""),
    setProxy: fails("Configure the proxy on the execution computer"),
    getWorkingDirectory: answers({ locked: false, workspace: null, recentWorkspaces: [] }),
    setWorkingDirectory: fails("Select a directory on the execution computer"),
    browse: fails("Select an execution computer"),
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
