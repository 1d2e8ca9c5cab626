/*
 * Puts Chinese descriptions and argument hints on the Claude commands that a computer lists in
 * English. Two maps keyed by command name hold the Chinese side, and the command itself supplies
 * the English side. Both go to the translate function, which decides which of them is shown. A
 * name that is in neither map keeps its texts unchanged.
 */
import type { ListedClaudeCommand } from "#engine/remote/commands/claude-command-kinds.ts";
import type { Translate } from "./command-help.ts";

/** A command as the computer lists it, in English, or with the app's own Chinese texts. */
export const localizeClaudeCommand = <Command extends ListedClaudeCommand>(command: Command, t: Translate): Command => {
  // The empty defaults give the translate function a string even when the command lacks a text. A
  // command that has a Chinese hint but no hint of its own therefore gets an empty argumentHint in
  // English.
  const { name, description = "", argumentHint = "" } = command;
  // The lookup is exact: no slash, and case counts. The two lookups are independent, so "insights"
  // gets a Chinese description but leaves its argument hint alone.
  const chineseDescription = claudeCommandDescriptionsZh.get(name);
  const chineseHint = claudeArgumentHintsZh.get(name);
  // Builds a new object and leaves the listed command untouched. An undefined lookup spreads to
  // nothing, so the field copied from the command survives. For "design-sync" with the description
  // "Sync", English gives "Sync" back and Chinese gives the text from the map.
  return {
    ...command,
    ...(chineseDescription && { description: t(chineseDescription, description) }),
    ...(chineseHint && { argumentHint: t(chineseHint, argumentHint) }),
  };
};

/**
 * Keys must match the listed names exactly; a misspelled key raises no error, and the command just
 * stays in English. The English text is not repeated here, because it comes from the command at
 * run time.
 */
const claudeCommandDescriptionsZh: ReadonlyMap<string, string> = new Map([
  ["advisor", "让 Claude 在关键步骤向更强的模型请教。可选择 fable、opus 或 sonnet，输入 off 关闭。"],
  ["autocompact", "设置触发自动压缩的上下文窗口大小。auto 使用自动设置，也可填写 Token 数量，例如 500k。"],
  ["insights", "分析历史会话，生成 Claude Code 使用报告。"],
  ["skill-doctor", "检查技能的写法和触发条件，并给出改进建议。"],
  ["auto-mode-setup", "为自动模式设置允许和禁止的操作范围。"],
  ["import", "导入其他 Agent 的设置、指引和会话。"],
  ["usage-credits", "查看并管理额外用量。"],
  ["ultrareview", "在云端对当前分支或 PR 进行深入的多 Agent 审查。"],
  ["list-agents", "列出可用的子 Agent。"],
  ["team-onboarding", "根据你的使用方式，为团队成员生成上手指南。"],
  ["design", "授予或撤销 Claude 代理对你的 Design 项目的访问权限。consent 授权，revoke 撤销。"],
  ["design-sync", "把代码中的设计系统同步到 Design 项目。"],
  ["dataviz", "制作清晰、准确的图表和数据可视化。"],
  ["update-config", "通过 settings.json 修改 Claude Code 的配置，包括权限、环境变量和钩子。"],
  ["verify", "实际运行应用，确认改动按预期工作。"],
  ["fewer-permission-prompts", "根据历史记录，把常用的只读命令加入允许列表，减少权限询问。"],
  ["schedule", "创建、查看和管理按计划运行的云端 Agent。"],
  ["run", "启动当前项目的应用，查看改动的效果。"],
  ["run-skill-generator", "为当前项目生成启动和运行应用的技能。"],
  ["plugin-authoring", "编写和检查 Claude Code 插件。"],
  ["built-in-browser", "使用内置浏览器打开和操作网页。"],
  ["chrome-browser", "通过扩展程序操作你的 Chrome 浏览器。"],
  ["computer-use", "查看屏幕，并使用鼠标和键盘操作电脑上的应用。"],
  ["deep-research", "从多个来源展开研究，核对事实并撰写带引用的报告。"],
  ["docs", "撰写和编辑文档。"],
  ["docx", "创建、读取和编辑 Word 文档。"],
  ["google-workspace", "处理 Google 文档、表格、幻灯片和云端硬盘中的文件。"],
  ["import-memory", "从其他助手导入关于你的记忆。"],
  ["morning", "汇总今天的日程、消息和待办事项。"],
  ["pdf", "读取、创建、合并和拆分 PDF 文件，或填写表单。"],
  ["pptx", "创建、读取和编辑 PowerPoint 演示文稿。"],
  ["skill-creator", "创建新技能，或改进和测试已有技能。"],
  ["xlsx", "创建、读取和编辑 Excel 表格。"],
]);

/**
 * Covers far fewer commands than the descriptions do. Literal words such as off, auto or consent
 * stay in English because they have to be typed that way; the Chinese in brackets only explains
 * them.
 */
const claudeArgumentHintsZh: ReadonlyMap<string, string> = new Map([
  ["advisor", "[fable|opus|sonnet|off（关闭）]"],
  ["autocompact", "[auto（自动）|Token 数量]"],
  ["design", "consent（授权）|revoke（撤销）"],
  ["design-sync", "[项目提示，例如“Acme DS”]"],
  [
    "auto-mode-setup",
    "[--request-id <请求 UUID>]（--wizard posture=… scope=… depth=… --propose | --expect-sha256 <64 位哈希> --apply-file <文件路径>）",
  ],
]);
