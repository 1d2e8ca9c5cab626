/*
 * Holds the app's own help on commands, in Chinese and English, as plain data in three tables. One
 * has short lines for lists, one has full help, and one has full help for Codex commands that need
 * an entry of their own. For Codex, an entry in its own table wins; otherwise the shared entry is
 * used with its codex fields laid over it. The imported command types serve the satisfies checks
 * at the end of the help tables, so an offered command without help fails type checking.
 */
import type { OfferedClaudeCommand } from "#engine/remote/commands/claude-command-kinds.ts";
import type { OfferedCodexCommand } from "#engine/remote/commands/codex-panels.ts";

/**
 * The order is fixed, because a pair is spread straight into the translate function, which takes
 * Chinese first and English second. Both parts are plain strings, so the compiler does not notice
 * a swapped pair; it would show each reader the other language. Where a text is the same in both
 * languages, as with most commands among the examples, a single string is used instead of a pair.
 */
export type Words = readonly [chinese: string, english: string];

/**
 * One command's help, before a language is chosen. An entry may leave out usage and examples: for
 * "feedback" the usage becomes "/feedback", and that in turn becomes its one example. An entry
 * whose usage has brackets should list examples, since the bracketed form would otherwise be shown
 * as an example. The codex part is laid over the entry field by field, and whatever it leaves out
 * is inherited. That is why "compact" repeats its examples there: without them, Codex would show
 * the ones with instructions, which its usage does not accept.
 */
export interface HelpEntry {
  /**
   * Required, because it replaces the description that the command came with and serves as the
   * row's text when there is no summary. "advisor" has no line in the summaries, so unless the
   * command brings a summary of its own, its row shows this text, which should therefore stay
   * short. Summaries are looked up by name alone, whatever the engine, so they must suit both
   * agents: "init" says project guidance there, while the file names AGENTS.md and CLAUDE.md
   * appear in the separate descriptions.
   */
  readonly description: Words;
  /** The name alone, when absent. */
  readonly usage?: string;
  /**
   * The longer explanation, shown once a row is unfolded. It is also part of the text that the
   * help dialog searches, so a command's name mentioned here makes this entry turn up in a search
   * for that command. In a codex part it replaces the shared details as a whole, in both
   * languages; nothing is merged within a pair. "usage" has no details in its codex part and so
   * shares them, while "mcp" replaces them because its panel is described differently.
   */
  readonly details: Words;
  /** The usage, when absent. */
  readonly examples?: readonly (string | Words)[];
  /**
   * An extra remark below the examples. Leaving it out is not neutral: the lookup still returns a
   * note of undefined, which clears any note the command brought along. A note on the shared entry
   * holds for Codex too, unless the codex part has its own. Put inside the codex part, it appears
   * for Codex alone: "usage" has a note about reset credits there, and Claude Code shows none.
   * Names that stand in both help tables, such as "hooks", share nothing, so a note on one does
   * not reach the other.
   */
  readonly note?: Words;
  /** Where the command does something else for Codex. */
  readonly codex?: Partial<HelpEntry>;
}

/** Help on these, and whatever else. */
type HelpOn<Name extends string> = Readonly<Record<Name, HelpEntry>> & Readonly<Record<string, HelpEntry>>;

/** Short lines for the lists. */
export const commandSummaries: ReadonlyMap<string, Words> = new Map<string, Words>([
  ["help", ["命令帮助", "Command help"]],
  ["compact", ["压缩会话上下文", "Compact context"]],
  ["context", ["查看上下文占用", "Inspect context usage"]],
  ["mcp", ["查看 MCP 连接和工具", "Inspect MCP servers"]],
  ["usage", ["查看用量和额度", "Check usage and limits"]],
  ["plugin", ["查看已安装插件", "List installed plugins"]],
  ["status", ["查看会话状态", "Check session status"]],
  ["review", ["选择范围审查代码", "Choose a code review"]],
  ["ps", ["管理后台任务", "Manage background tasks"]],
  ["experimental", ["切换实验功能", "Toggle experimental features"]],
  ["debug-config", ["诊断配置与策略", "Inspect configuration"]],
  ["doctor", ["诊断安装与配置", "Diagnose setup issues"]],
  ["init", ["生成项目指引", "Create project guidance"]],
  ["code-review", ["检查代码缺陷", "Find code defects"]],
  ["security-review", ["检查安全漏洞", "Find security risks"]],
  ["simplify", ["精简并改进代码", "Clean up code"]],
  ["debug", ["分析调试日志", "Investigate debug logs"]],
  ["claude-api", ["Claude API 开发指南", "Claude API guidance"]],
  ["new", ["新建空白会话", "Start a new conversation"]],
  ["rename", ["重命名画布", "Rename this canvas"]],
  ["settings", ["调整软件设置", "Adjust app settings"]],
  ["theme", ["切换软件主题", "Change app appearance"]],
  ["reload-plugins", ["重新加载插件", "Reload plugins"]],
  ["reload-skills", ["重新加载技能", "Reload skills"]],
  ["reload-output-styles", ["重新加载输出风格", "Reload output styles"]],
]);

/** Commands of Codex that share no more than their name with those of Claude Code, or have none there. */
export const codexCommandHelp = {
  init: {
    description: ["创建项目 AGENTS.md 指南", "Create project AGENTS.md guidance"],
    details: [
      "确认后，Codex 检查当前项目，并在新方框中创建或完善 AGENTS.md。",
      "After you confirm, Codex inspects the project and creates or improves AGENTS.md in a new card.",
    ],
  },
  import: {
    description: ["导入其他 Agent 的配置", "Import the setup of another agent"],
    details: [
      "列出执行电脑上可以带入 Codex 的设置、指引和会话，逐项导入。",
      "Lists the settings, guidance and sessions on the execution computer that Codex can take over, to be imported one by one.",
    ],
  },
  feedback: {
    description: ["向 OpenAI 发送反馈", "Send feedback to OpenAI"],
    details: [
      "选择反馈类型并填写说明，可附诊断日志；确认后才会发送。",
      "Choose a kind of feedback and describe it, with diagnostic logs if you like. Nothing is sent before you confirm.",
    ],
  },
  plugins: {
    description: ["查找、安装和卸载插件", "Find, install and remove plugins"],
    details: [
      "搜索执行电脑的插件目录，查看说明，安装或卸载插件。",
      "Search the plugin catalog of the execution computer, read about plugins, and install or uninstall them.",
    ],
  },
  hooks: {
    description: ["查看钩子并决定是否信任", "Inspect hooks and decide which to trust"],
    details: [
      "列出 Codex 在执行电脑上会自动运行的命令，可启用、停用或信任。",
      "Lists the commands that Codex runs by itself on the execution computer. Enable, disable or trust them.",
    ],
  },
  memories: {
    description: ["管理 Codex 的记忆", "Manage what Codex remembers"],
    details: [
      "选择 Codex 是否使用已有记忆，以及是否从会话中形成新的记忆。",
      "Choose whether Codex uses its memories, and whether it forms new ones from conversations.",
    ],
  },
  personality: {
    description: ["选择 Codex 的说话风格", "Choose how Codex speaks"],
    details: [
      "列出可用风格；所选风格用于后续回复。",
      "Lists the available styles. The chosen one applies to later replies.",
    ],
  },
} satisfies HelpOn<Exclude<OfferedCodexCommand, keyof typeof commandHelp>>;

/** A search for the name of /compact finds only the commands that are about it, so no other text here has that word. */
export const commandHelp = {
  advisor: {
    description: ["为 Claude 选择一个可请教的模型", "Choose a model that Claude can consult"],
    usage: "/advisor [fable|opus|sonnet|off]",
    details: [
      "Claude 在关键步骤向所选模型请教。不带参数时在面板中选择，off 关闭。",
      "Claude asks the chosen model for advice at key steps. Without arguments, choose in the panel; off turns it off.",
    ],
    examples: ["/advisor"],
  },
  autocompact: {
    description: ["设置何时自动压缩上下文", "Set when context is compacted automatically"],
    usage: "/autocompact [auto|100k–1m]",
    details: [
      "填写触发压缩的上下文大小，例如 500k；auto 使用自动设置。",
      "Enter the context size at which compaction begins, such as 500k, or auto to leave it to Claude Code.",
    ],
    examples: ["/autocompact", "/autocompact auto"],
  },
  "usage-credits": {
    description: ["打开 Claude 的用量与额度页面", "Open Claude’s page on usage and credits"],
    details: [
      "在浏览器中打开 Claude 网站的用量设置，可在那里购买或管理额外用量。",
      "Opens the usage settings of the Claude web site in the browser, where extra usage can be bought and managed.",
    ],
  },
  design: {
    description: ["管理 Claude 对 Design 项目的访问权限", "Manage Claude’s access to your Design projects"],
    usage: "/design [consent|revoke]",
    details: [
      "consent 授予访问权限，revoke 撤销；不带参数时查看当前状态。",
      "consent grants access and revoke withdraws it. Without arguments, see how it stands.",
    ],
    examples: ["/design"],
  },
  insights: {
    description: ["生成 Claude Code 使用报告", "Create a report on how you use Claude Code"],
    details: [
      "分析执行电脑上的历史会话并生成报告，可能需要几分钟，可随时取消。",
      "Analyzes past sessions on the execution computer. The report may take minutes and can be cancelled.",
    ],
  },
  "list-agents": {
    description: ["查看可用的子 Agent", "See the available subagents"],
    details: [
      "列出 Claude Code 在当前项目中可以调用的子 Agent。",
      "Lists the subagents that Claude Code can call on in the current project.",
    ],
  },
  import: {
    description: ["导入其他 Agent 的配置", "Import the setup of another agent"],
    usage: "/import [codex]",
    details: [
      "列出执行电脑上可以带入 Claude Code 的内容，勾选后导入；codex 只查看来自 Codex 的内容。",
      "Lists what Claude Code can take over on the execution computer. Tick what to import; codex narrows the list to Codex.",
    ],
    examples: ["/import", "/import codex"],
  },
  help: {
    description: ["查找命令的功能、参数与示例", "Find command purposes, arguments and examples"],
    usage: "/help [command]",
    details: [
      "不带参数列出当前聊天框的命令；附命令名筛选，例如只查看 compact。方括号表示可选参数，尖括号表示必填内容，输入时不包含括号。",
      "Without arguments, list this composer’s commands. Add a name to filter, such as compact. Square brackets mark optional arguments; angle brackets mark required values. Omit the brackets when typing.",
    ],
    examples: ["/help", "/help compact"],
  },
  compact: {
    description: ["把会话历史总结为精简上下文，释放上下文空间", "Summarize conversation history to free context space"],
    usage: "/compact [instructions]",
    details: [
      "可附要保留的重点；选中已完成的会话方框，移除附件和引用，确认后在其后生成压缩结果方框。后续回复使用压缩后的上下文。",
      "Optionally specify what the summary should retain. Select a completed conversation card, remove attachments and references, then confirm. A compaction card is created; subsequent replies use the reduced context.",
    ],
    examples: [
      "/compact",
      ["/compact 保留架构决策和未完成任务", "/compact Keep architecture decisions and unfinished tasks"],
    ],
    codex: {
      usage: "/compact",
      details: [
        "选中已完成的会话方框，移除附件和引用并关闭 Goal，然后确认压缩。结果写入新方框，原方框保留。此命令不接受附加文字。",
        "Select a completed conversation card, remove attachments and references, turn off Goal, then confirm. The result goes into a new card, preserving the original. This command takes no text arguments.",
      ],
      examples: ["/compact"],
    },
  },
  context: {
    description: ["查看上下文窗口由什么占用", "See what fills the context window"],
    usage: "/context [all]",
    details: [
      "显示所选会话的消息、工具和记忆各占多少上下文；all 列出全部细项。",
      "Shows how much context the messages, tools and memories of the selected conversation take. all lists every item.",
    ],
    examples: ["/context", "/context all"],
  },
  mcp: {
    description: ["查看 MCP 服务器的状态和工具", "Inspect MCP servers, their state and their tools"],
    usage: "/mcp [reconnect <server|all>|enable|disable [server|all]]",
    details: [
      "不带参数时在面板中查看、登录和管理服务器；带参数时立即执行。",
      "Without arguments, view, sign in to and manage servers in the panel. With arguments, it acts at once.",
    ],
    examples: ["/mcp", "/mcp reconnect all"],
    codex: {
      usage: "/mcp [verbose]",
      details: [
        "显示执行电脑上 Codex 可用的服务器及其工具，需要时可在面板中登录。",
        "Shows the servers and tools that Codex can use on the execution computer. Sign in from the panel where needed.",
      ],
      examples: ["/mcp"],
    },
  },
  usage: {
    description: ["查看账号用量和剩余额度", "Check account usage and remaining limits"],
    details: [
      "显示执行电脑所登录账号的用量，以及额度何时重置。",
      "Shows the usage of the account signed in on the execution computer, and when its limits reset.",
    ],
    codex: {
      usage: "/usage [daily|weekly|cumulative]",
      examples: ["/usage"],
      note: [
        "账号提供可用额度重置时，可在面板确认后使用。",
        "When your account provides an available reset credit, redeem it after confirming in the panel.",
      ],
    },
  },
  plugin: {
    description: ["查看、安装和管理插件", "List, install and manage plugins"],
    usage: "/plugin [list|available|details|install|enable|disable|update|uninstall|configure|marketplace] [name]",
    details: [
      "在面板中搜索插件和管理插件市场。enable 和 disable 立即执行；名称含空格时请加引号。",
      "Search plugins and manage marketplaces in the panel. enable and disable act at once. Quote names that contain spaces.",
    ],
    examples: ["/plugin", "/plugin install example@marketplace", "/plugin marketplace list"],
  },
  hooks: {
    description: ["查看 Claude Code 自动运行的命令", "See the commands that Claude Code runs by itself"],
    details: [
      "列出当前项目和用户设置中的钩子及其触发时机。",
      "Lists the hooks of the project and of your own settings, and what sets them off.",
    ],
  },
  memory: {
    description: ["查看和编辑记忆文件", "View and edit memory files"],
    details: [
      "打开 Claude Code 会读取的记忆文件进行修改，也可开关自动记忆。",
      "Open and change the memory files that Claude Code reads, and turn automatic memory on or off.",
    ],
  },
  diff: {
    description: ["查看项目中未提交的改动", "View the uncommitted changes of the project"],
    details: [
      "逐个文件显示工作目录与最近一次 Git 提交的差异。",
      "Shows, file by file, how the working directory differs from the latest Git commit.",
    ],
  },
  export: {
    description: ["导出会话文本", "Export a conversation as text"],
    usage: "/export [filename]",
    details: [
      "导出所选会话，可复制或保存为文件。新画布上会先选择执行电脑上的历史会话。",
      "Copy the selected conversation or save it as a file. On a new canvas, first choose a past session of the execution computer.",
    ],
    examples: ["/export", "/export conversation.txt"],
  },
  "output-style": {
    description: ["选择 Claude 的回答风格", "Choose the style of Claude’s answers"],
    usage: "/output-style [style]",
    details: [
      "不带参数时在面板中选择；带风格名称时立即切换。",
      "Without arguments, choose in the panel. With the name of a style, it switches at once.",
    ],
    examples: ["/output-style", "/output-style concise"],
  },
  "reload-plugins": {
    description: ["重新读取执行电脑上的插件", "Read the plugins of the execution computer again"],
    details: [
      "安装或修改插件后使用，无需重启会话。",
      "Use it after plugins were installed or changed, without a new session.",
    ],
  },
  "reload-skills": {
    description: ["重新读取执行电脑上的技能", "Read the skills of the execution computer again"],
    details: [
      "新增或修改技能后使用，无需重启会话。",
      "Use it after skills were added or changed, without a new session.",
    ],
  },
  "reload-output-styles": {
    description: ["重新读取回答风格", "Read the output styles again"],
    details: ["新增或修改风格文件后使用。", "Use it after the files of styles were added or changed."],
  },
  tasks: {
    description: ["查看和停止后台任务", "See and stop background tasks"],
    details: [
      "列出 Claude Code 在后台运行的任务，可查看输出或停止。",
      "Lists the tasks that Claude Code runs in the background. Read their output or stop them.",
    ],
  },
  status: {
    description: ["查看下一条消息将使用的设置", "See which settings the next message will use"],
    details: [
      "显示执行电脑、模型、权限和工作目录，以及所选方框的 Token 用量。",
      "Shows the execution computer, model, permissions and working directory, and the tokens used by the selected card.",
    ],
  },
  review: {
    description: ["让 Codex 审查代码", "Have Codex review code"],
    usage: "/review [instructions]",
    details: [
      "审查未提交的改动、与某个分支的差异、指定提交，或按自己的要求审查。结果写入新方框。",
      "Reviews uncommitted changes, the difference to a branch, one commit, or whatever you ask for. The result goes into a new card.",
    ],
    examples: ["/review", ["/review 检查登录流程的异常处理", "/review Check error handling in the login flow"]],
    note: [
      "基准分支和提交 SHA 在面板中填写；聊天框里的附加文字按自定义审查要求处理。需等待当前任务完成，并移除附件、引用和 Goal。",
      "Enter a base branch or commit SHA in the panel; inline text is treated as custom instructions. Wait for the running task and remove attachments, references and Goal first.",
    ],
  },
  ps: {
    description: ["查看和停止 Codex 的后台终端", "See and stop the background terminals of Codex"],
    details: [
      "列出所选会话仍在后台运行的命令，可在确认后停止。",
      "Lists the commands that still run in the background of the selected conversation. Stop them after confirming.",
    ],
    note: ["此面板不提供 CLI 后台终端的最近输出内容。", "Recent terminal output is not included in this panel."],
  },
  experimental: {
    description: ["开关 Codex 的实验功能", "Turn experimental features of Codex on or off"],
    details: [
      "列出执行电脑上 Codex 提供的实验功能及其说明。",
      "Lists and explains the experimental features that Codex has on the execution computer.",
    ],
  },
  "debug-config": {
    description: ["查看生效的 Codex 配置及其来源", "See the Codex configuration in force and where it comes from"],
    details: [
      "按层列出配置和策略要求，便于查明某项设置为何生效。",
      "Lists the layers of configuration and the policies, to find out why a setting holds.",
    ],
  },
  doctor: {
    description: ["检查 Claude Code 的安装与配置", "Check the installation and setup of Claude Code"],
    usage: "/doctor [prompt-audit [path]]",
    details: [
      "作为消息发送，结果写入新方框。prompt-audit 检查指引文件的写法。",
      "Sent as a message; the result goes into a new card. prompt-audit checks how guidance files are written.",
    ],
    examples: ["/doctor", "/doctor prompt-audit CLAUDE.md"],
  },
  init: {
    description: [
      "分析项目并创建或完善 CLAUDE.md 项目指引",
      "Inspect the project and create or improve its CLAUDE.md guidance",
    ],
    details: [
      "作为消息发送；Claude Code 会读取项目并写入文件。",
      "Sent as a message. Claude Code reads the project and writes the file.",
    ],
  },
  "code-review": {
    description: ["检查改动中的缺陷", "Look for defects in changes"],
    usage:
      "/code-review [low|medium|high|xhigh|max|ultra] [--fix] [--comment] [--max-findings n|all|default] [pr#|branch|path]",
    details: [
      "可指定深度和范围；--fix 直接修复，--comment 把意见写到 PR，--max-findings 限制条数。",
      "Choose how thorough it is and what it covers. --fix repairs findings, --comment writes them to the pull request, --max-findings limits their number.",
    ],
    examples: ["/code-review", "/code-review high src/auth", "/code-review --fix --max-findings 5"],
    note: [
      "ultra 配合 GitHub PR 时，CLI 的 --post 可预选发布结果；这属于向外部服务写入内容，只有明确需要发布时才添加。",
      "For an ultra review of a GitHub PR, the CLI’s --post selects result publication. Include publishing flags only when you intend to write to that external service.",
    ],
  },
  "security-review": {
    description: ["检查改动中的安全漏洞", "Look for security holes in changes"],
    details: [
      "审查当前分支上尚未合并的改动，结果写入新方框。",
      "Reviews the pending changes of the current branch. The result goes into a new card.",
    ],
  },
  simplify: {
    description: ["精简代码并改进其质量", "Make code simpler and better"],
    usage: "/simplify [target]",
    details: [
      "检查改动或指定路径中的重复和多余之处，并直接修改。",
      "Finds repetition and needless parts in the changes, or in the given path, and removes them.",
    ],
    examples: ["/simplify", "/simplify src/auth"],
  },
  debug: {
    description: ["根据调试日志查找问题", "Find the cause of a problem in the debug logs"],
    usage: "/debug [description]",
    details: [
      "可附问题描述；Claude Code 会读取本次会话的调试日志并说明原因。",
      "Describe the problem if you like. Claude Code reads the debug log of the session and explains what went wrong.",
    ],
    examples: ["/debug", ["/debug 工具调用一直超时", "/debug Tool calls keep timing out"]],
  },
  "claude-api": {
    description: ["获取使用 Claude API 开发的指导", "Get guidance on building with the Claude API"],
    usage:
      "/claude-api [migrate|upgrade|managed-agents-onboard|prompt-audit|cost-optimize|build-eval|hillclimb|preserved-thinking-migration]",
    details: [
      "为当前项目载入 Claude API 的参考资料；可指定任务，例如 migrate 迁移到新模型。",
      "Loads reference material on the Claude API for the current project. Name a task, such as migrate to move to a newer model.",
    ],
    examples: ["/claude-api", "/claude-api migrate"],
  },
  "new": {
    description: ["新建空白画布并开始新的会话上下文", "Create an empty canvas with fresh conversation context"],
    details: [
      "新建画布，已有会话保留。不接受参数；/clear 和 /reset 是此操作的别名。",
      "Create a canvas while preserving the previous conversation. Takes no arguments; /clear and /reset are aliases.",
    ],
    examples: ["/new", "/clear"],
  },
  rename: {
    description: ["重命名当前画布", "Rename the current canvas"],
    usage: "/rename [title]",
    details: ["附上新名称；不带参数时会询问。", "Add the new title, or leave it out to be asked for it."],
    examples: [["/rename 登录问题排查", "/rename Login investigation"], "/rename"],
  },
  settings: {
    description: ["打开 App 设置并调整软件偏好", "Open app settings to adjust preferences"],
    details: [
      "不带参数打开软件设置；/config 为别名。主题也可用 /config theme=dark 等单项赋值修改。",
      "Open app settings without arguments; /config is an alias. Theme also accepts a single assignment such as /config theme=dark.",
    ],
    examples: ["/settings", "/config theme=dark"],
    note: [
      "模型、effort 和权限通过聊天框控件修改；这里不支持 CLI 的全部配置键。",
      "Use composer controls for model, effort and permissions. This command does not support every CLI configuration key.",
    ],
  },
  theme: {
    description: ["切换 App 的浅色、深色或跟随系统主题", "Set the app to light, dark or system appearance"],
    usage: "/theme [system|light|dark]",
    details: [
      "附上主题名称即可切换；system 跟随设备的外观设置。",
      "Add the appearance to switch to. system follows the setting of the device.",
    ],
    examples: ["/theme dark", "/theme system"],
    note: [
      "修改的是 App 主题，不是 Codex CLI 的代码语法配色。",
      "This changes app appearance, not the Codex CLI syntax-highlighting theme.",
    ],
  },
} satisfies HelpOn<OfferedClaudeCommand>;
