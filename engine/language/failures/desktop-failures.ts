import type { FailureTable } from "#engine/shared/failures.ts";

/** What only the desktop edition can do. */
export const desktopFailures = {
  codex: ["Codex Agent 目前仅支持桌面端", "The Codex agent is available on desktop only"],
  codexProxy: ["Codex 代理仅支持桌面端", "The Codex proxy is available on desktop only"],
  codexRead: ["Codex 会话读取仅支持桌面端", "Codex sessions can be read on desktop only"],
  codexImport: ["Codex 会话导入仅支持桌面端", "Codex sessions can be imported on desktop only"],
  codexGoal: ["Codex Goal 仅支持桌面端", "Codex goals are available on desktop only"],
  codexInstall: ["Codex installation is available on desktop only", "仅桌面端可安装 Codex"],
  codexEffort: ["Codex is available on desktop only", "Codex 仅支持桌面端"],
  localFolders: [
    "移动端暂不支持读取本地目录；请使用在线 Git URL，或在桌面版添加本地 Codebase",
    "Phones cannot read local folders yet. Use an online Git URL, or add the local codebase on desktop.",
  ],
  localPaths: ["Local path selection is only available on desktop", "仅桌面端可选择本地路径"],

  computerFirst: ["Select an execution computer first", "请先选择执行电脑"],
  computer: ["Select an execution computer", "请选择执行电脑"],
  claudeComputer: ["Select a computer to use Claude Code", "请选择电脑以使用 Claude Code"],
  claudeSignIn: ["Sign in to Claude Code on the execution computer", "请在执行电脑上登录 Claude Code"],
  claudeTest: ["Test Claude Code on the execution computer", "请在执行电脑上测试 Claude Code"],
  claudeInstall: ["Install Claude Code on the execution computer", "请在执行电脑上安装 Claude Code"],
  claudeProxy: ["Configure the proxy on the execution computer", "请在执行电脑上配置代理"],
  claudeDirectory: ["Select a directory on the execution computer", "请在执行电脑上选择目录"],
} as const satisfies FailureTable;
