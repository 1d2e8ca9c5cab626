import { pickLanguage } from "#engine/language/language-store.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { ownField } from "#engine/shared/plain-data.ts";
import { assert, isOneOf } from "./value-checks.ts";

/** A command may name the language of its answer. */
export function assertCommandLanguage(language: unknown): asserts language is Language | undefined {
  assert(language === undefined || isOneOf(["zh-CN", "en"], language), "Invalid command language");
}

/** Picks texts in the language that a command names. */
export const languagePicker =
  (language: Language = "en") =>
  (chinese: string, english: string): string =>
    pickLanguage(language, chinese, english);

/** The name of an action, scope, state or section in a panel. One that has no name here is shown as it came. */
export const commandPanelLabel = (key: string, language?: Language): string => {
  const label = ownField(labels, key);
  return label ? languagePicker(language)(...label) : key;
};

/** Chinese, then English. */
const labels: Readonly<Record<string, readonly [string, string]>> = {
  consent: ["授权代理访问", "Grant agent access"],
  revoke: ["撤销代理访问", "Revoke agent access"],
  generate: ["使用模型生成报告或摘要", "Generate with the model"],
  request: ["申请额度并通知组织管理员", "Request credits and notify organization administrators"],
  list: ["已安装", "Installed"],
  available: ["可安装", "Available"],
  details: ["详情", "Details"],
  install: ["安装", "Install"],
  uninstall: ["卸载", "Uninstall"],
  update: ["更新", "Update"],
  enable: ["启用", "Enable"],
  disable: ["禁用", "Disable"],
  configure: ["配置", "Configure"],
  "marketplace-list": ["查看市场", "List marketplaces"],
  "marketplace-add": ["添加市场", "Add marketplace"],
  "marketplace-remove": ["移除市场", "Remove marketplace"],
  "marketplace-update": ["更新市场", "Update marketplace"],
  reconnect: ["重新连接", "Reconnect"],
  login: ["登录", "Sign in"],
  output: ["查看输出", "View output"],
  stop: ["停止", "Stop"],
  user: ["用户", "User"],
  project: ["项目", "Project"],
  local: ["本地", "Local"],
  enabled: ["已启用", "Enabled"],
  disabled: ["已禁用", "Disabled"],
  marketplace: ["插件市场", "Marketplace"],
  connected: ["已连接", "Connected"],
  disconnected: ["未连接", "Disconnected"],
  pending: ["等待中", "Pending"],
  connecting: ["连接中", "Connecting"],
  failed: ["失败", "Failed"],
  completed: ["已完成", "Completed"],
  running: ["运行中", "Running"],
  stopped: ["已停止", "Stopped"],
  cancelled: ["已取消", "Cancelled"],
  "needs-auth": ["需要授权", "Authorization required"],
  notLoggedIn: ["未登录", "Not signed in"],
  bearerToken: ["令牌授权", "Bearer token"],
  oAuth: ["OAuth 授权", "OAuth"],
  unsupported: ["不支持", "Unsupported"],
  managed: ["组织管理", "Managed"],
  trusted: ["已信任", "Trusted"],
  untrusted: ["未信任", "Untrusted"],
  modified: ["已修改", "Modified"],
  disabled_by_admin: ["管理员已禁用", "Disabled by administrator"],
  plan_not_eligible: ["当前套餐不支持", "Plan not eligible"],
  required_app_unavailable: ["所需应用不可用", "Required app unavailable"],
  unknown: ["未知", "Unknown"],
  primary: ["主要额度", "Primary"],
  secondary: ["次要额度", "Secondary"],
  AGENTS_MD: ["项目指引", "Project instructions"],
  CONFIG: ["配置", "Configuration"],
  SKILLS: ["技能", "Skills"],
  PLUGINS: ["插件", "Plugins"],
  MCP_SERVER_CONFIG: ["MCP 服务器", "MCP servers"],
  SUBAGENTS: ["子代理", "Subagents"],
  HOOKS: ["Hooks", "Hooks"],
  COMMANDS: ["命令", "Commands"],
  MEMORY: ["记忆", "Memory"],
  SESSIONS: ["会话", "Chats"],
};
