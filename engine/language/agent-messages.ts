/**
 * What agents on other computers say in Chinese, with the English shown for it. A message may be built from several
 * rows; the English of such a row ends with a blank, so that sentences which follow each other stay apart.
 */
export const agentMessageTranslations: readonly (readonly [chinese: string, english: string])[] = [
  [
    "CLI 已连接；模型服务尚未验证，请求成功后才能确认可用。",
    "The CLI is connected. The model service has not been verified yet; only a successful request will confirm that it is available.",
  ],
  [
    "原轮次状态已更新，但精确续接失败。请重试；未降级重放。",
    "The status of the original turn was updated, but continuing from exactly that turn failed. Try again. No fallback replay was performed.",
  ],
  [
    "Codex 仍将原轮次标记为运行中，暂不能从该轮次继续。关闭应用后，后台任务可能仍在运行，或尚未保存结束状态。请连接原会话确认任务已结束后重试；未降级重放。",
    "Codex still marks the original turn as running, so you cannot continue from it yet. After the app was closed, the background task may have kept running or may not have saved its final status. Connect to the original session, make sure that the task has ended, then try again. No fallback replay was performed.",
  ],
  [
    "原会话权限无法准确继承，请先选择权限模式再继续。",
    "The permissions of the original session cannot be carried over exactly. Choose a permission mode before you continue.",
  ],
  [
    "无法读取原会话思考程度，请在继续前确认思考程度。",
    "The reasoning effort of the original session could not be read. Confirm the reasoning effort before you continue.",
  ],
  [
    "此会话的工作目录已固定，请新建画布更换目录。",
    "The working directory of this session is fixed. Create a new canvas to use another directory.",
  ],
  ["请先选择工作目录再启动 Codex。", "Choose a working directory before you start Codex."],
  [
    "所选工作目录不可用，请恢复目录后继续。",
    "The selected working directory is unavailable. Restore the directory to continue.",
  ],
  ["工作目录未绑定到当前画布", "The working directory is not linked to this canvas."],
  ["工作目录不可用", "The working directory is unavailable."],
  [
    "仅导入 Codex 当前可读取的记录，无法保证压缩前原文均已保留。",
    "Only the records that Codex can read now are imported. The full text from before compaction may not have been kept.",
  ],
  [
    "原工作目录未自动连接；操作文件前请在画布中选择 Codebase。",
    "The original working directory was not connected automatically. Select a codebase on the canvas before working with files.",
  ],
  [
    "续聊固定使用原 Session 工作目录，不能切换；继承可读取的权限模式与思考程度，不修改 CLI 全局设置。",
    "The conversation always continues in the working directory of the original session, which cannot be changed. The permission mode and reasoning effort are carried over where they can be read. The global settings of the CLI are not modified.",
  ],
  [
    "部分历史输入不是文本，画布使用占位符；原上下文由 Codex 分支保留。",
    "Some earlier input was not text, so the canvas shows placeholders. The Codex fork keeps the original context.",
  ],
  [
    "检测到上下文压缩；续聊使用 Codex 保存的压缩后上下文。",
    "The context was compacted. The conversation continues from the compacted context that Codex saved.",
  ],
  [
    "工具调用、推理内部记录等未转换成聊天正文；续聊依赖原 Codex 上下文。",
    "Tool calls, internal reasoning records and the like were not turned into chat text. The conversation continues from the original Codex context.",
  ],
  [
    "原 session 正在执行，当前内容尚未完成，暂不能从该轮次继续。",
    "The original session is still running and its latest content is not complete, so you cannot continue from this turn yet.",
  ],
  [
    "存在空轮次，原消息可能已缺失或压缩。",
    "Some turns are empty. Their original messages may be missing or may have been compacted.",
  ],
  [
    "原 session 部分轮次已回滚或缺失；画布旧方框已保留，但这些轮次的续聊已停用。",
    "Some turns of the original session were rolled back or are missing. Their cards stay on the canvas, but you can no longer continue from them.",
  ],
  ["Codex 会话标识无效", "The Codex session ID is invalid."],
  [
    "会话仍在执行，请先在 Codex 中停止或等待完成再导入",
    "The session is running. Stop it in Codex or wait for completion before importing.",
  ],
  ["会话没有可导入的轮次记录", "The session has no turns that can be imported."],
  [
    "会话超过 1000 轮，暂不支持完整导入；不会静默截断",
    "Sessions over 1,000 turns cannot be imported yet. History will not be silently truncated.",
  ],
  [
    "轮次标识缺失或重复，无法可靠续聊，已取消导入",
    "Turn IDs are missing or duplicated, so the session could not be continued reliably. The import was cancelled.",
  ],
  [
    "会话仍有正在执行的轮次，请等待完成再导入",
    "A session turn is still running. Wait for completion before importing.",
  ],
  ["轮次记录缺失，无法完整导入", "Turn records are missing, so the session cannot be imported in full."],
  [
    "历史正文超过导入大小限制，已取消；不会静默截断",
    "The text of the history exceeds the size limit for imports. The import was cancelled. History will not be silently truncated.",
  ],
  ["CODEX_HOME 必须是绝对路径", "CODEX_HOME must be an absolute path."],
  ["Codex 返回了无效的会话标识", "Codex returned an invalid session ID."],
  ["应用尚无 Codex 会话目录，请先连接 Codex", "The app has no Codex session directory yet. Connect Codex first."],
  [
    "未找到 CLI 的 Codex 数据目录，请确认终端与应用使用相同用户和 CODEX_HOME",
    "The Codex data directory of the CLI was not found. Make sure that your terminal and the app use the same user and the same CODEX_HOME.",
  ],
  ["无效的会话分页参数", "Invalid session paging parameters."],
  ["无效的会话筛选参数", "Invalid session filter parameters."],
  ["无效的 Codex 会话标识", "Invalid Codex session ID."],
  ["Codex 返回的会话与所选会话不一致", "The session that Codex returned is not the selected one."],
  ["读取的会话与所选会话不一致", "The session that was read is not the selected one."],
  ["无效的 Codex 会话来源", "Invalid Codex session source."],
  ["无效的画布会话请求", "Invalid canvas session request."],
  [
    "Codex 数据目录已变化，无法跟随原 session",
    "The Codex data directory has changed, so the original session cannot be followed.",
  ],
  [
    "请先连接与会话来源一致的 Codex 账号，再导入续聊",
    "Connect the Codex account that the session comes from, then import the session to continue it.",
  ],
  [
    "画布绑定已改变，已忽略过期的会话更新",
    "The canvas is no longer linked to the same session. An outdated session update was ignored.",
  ],
  [
    "导入会话的账号来源已改变或续聊标识已失效，请在正确来源下重新导入",
    "The account of the imported session has changed, or the ID for continuing it is no longer valid. Import the session again from the right source.",
  ],
  [
    "无法从导入会话的原轮次继续；原记录可能已删除或当前 Codex 不支持精确分支。未降级重放，请重新导入可用会话。",
    "Cannot continue from the original turn of the imported session. The source records may have been deleted, or this Codex version may not support forking at that turn. No fallback replay was performed. Reimport an available session.",
  ],
  [
    "无法从导入会话的原轮次继续；原记录可能已删除或当前 Codex 不支持精确分支。未降级重放，请重新导入可用会话",
    "Cannot continue from the original turn of the imported session. The source records may have been deleted, or this Codex version may not support forking at that turn. No fallback replay was performed. Reimport an available session.",
  ],
  [
    "导入会话的续聊标识已失效，请重新导入；不会用不完整正文代替原上下文",
    "The ID for continuing the imported session is no longer valid. Import the session again. Incomplete text will not be used in place of the original context.",
  ],
  ["Codex 未返回有效 thread id", "Codex did not return a valid thread ID."],
  ["无效的 Codex 代理地址", "Invalid Codex proxy address."],
  [
    "代理地址需使用 http:// 或 https://，例如 http://127.0.0.1:8899",
    "The proxy address must begin with http:// or https://, for example http://127.0.0.1:8899",
  ],
  [
    "代理地址仅支持 HTTP/HTTPS 主机与端口，不支持账号、密码或路径",
    "The proxy address can only be an HTTP or HTTPS host with a port. User names, passwords and paths are not supported.",
  ],
  [
    "无法连接 Claude Code 模型服务，消息发送失败。已登录不代表模型请求网络可用。",
    "Unable to reach the Claude Code model service; the message could not be sent. Being signed in does not guarantee network access to model requests. ",
  ],
  [
    "如果你使用代理，请在设置 → Claude Code → Claude Code 代理中配置代理地址并保存重连。",
    "If you use a proxy, configure it in Settings → Claude Code → Claude Code proxy, then save and reconnect. ",
  ],
  [
    "Claude Code 的凭据被服务端拒绝，请重新登录 / Claude Code credentials were rejected by the server; sign in again",
    "Claude Code credentials were rejected by the server; sign in again",
  ],
  [
    "无法连接 Codex 模型服务，消息发送失败。已登录不代表模型请求网络可用。",
    "Unable to reach the Codex model service; the message could not be sent. Being signed in does not guarantee network access to model requests. ",
  ],
  [
    "如果你使用代理，请在设置 → Codex Agent → Codex 代理中配置代理地址并保存重连。",
    "If you use a proxy, configure it in Settings → Codex Agent → Codex proxy, then save and reconnect. ",
  ],
  [
    "如果连接的是 CLI 共享后台，请在终端侧配置该后台的代理后重新连接。",
    "If you are connected to the shared CLI daemon, configure the proxy of that daemon in your terminal, then reconnect. ",
  ],
  [
    "若仍失败，请检查代理连通性、网络出口、账号权限及服务地区支持。",
    "If it still fails, check the proxy connection, your outbound network, your account permissions and whether the service supports your region. ",
  ],
  [
    "Codex 模型请求被服务端拒绝（403 Forbidden）。已登录不代表模型请求网络可用。",
    "The server refused the Codex model request (403 Forbidden). Being signed in does not guarantee network access to model requests. ",
  ],
  [
    "若终端依赖代理，请在设置 → Codex Agent → Codex 代理中配置相同地址并保存重连。",
    "If your terminal relies on a proxy, enter the same address in Settings → Codex Agent → Codex proxy, then save and reconnect. ",
  ],
  [
    "若仍失败，请检查代理连通性、网络出口、账号权限及服务地区支持；此提示不代表需要重新登录。",
    "If it still fails, check the proxy connection, your outbound network, your account permissions and whether the service supports your region. This message does not mean that you have to sign in again.",
  ],
  ["Codex 正在连接或断开，请稍后保存代理", "Codex is connecting or disconnecting. Wait a moment, then save the proxy."],
  ["请先完成或取消正在进行的 Codex 登录", "Finish or cancel the Codex sign-in that is in progress first."],
  ["Codex 代理已保存，正在重新连接…", "Codex proxy saved. Reconnecting…"],
  [
    "代理设置已保存，适用于应用内独立登录；CLI 共享后台的网络代理由终端管理。",
    "Proxy settings saved. They apply when you sign in within the app. The proxy of the shared CLI daemon is managed in your terminal.",
  ],
  [
    "无法连接本机 Codex 后台服务。请先在终端运行 codex app-server daemon start；若不支持该命令，请更新 Codex。",
    "Could not connect to the local Codex daemon. Run codex app-server daemon start in a terminal first. If that command is not supported, update Codex.",
  ],
  [
    "无法连接本机 Codex 后台服务。请重试连接；若持续失败，请在终端运行 codex app-server daemon version 检查状态，未运行时再执行 codex app-server daemon start。",
    "Could not connect to the local Codex daemon. Try connecting again. If it keeps failing, run codex app-server daemon version in a terminal to check its status, and codex app-server daemon start if it is not running.",
  ],
  [
    "已有 npm 版 Codex，但此连接需要 standalone 版。点击一键安装补齐，原 npm 版会保留。",
    "Codex is installed through npm, but this connection needs the standalone version. Click Install to add it. The npm version stays.",
  ],
  [
    "缺少 Codex standalone 版，此连接需要它。请点击一键安装。",
    "This connection needs the standalone version of Codex, which is missing. Click Install to add it.",
  ],
  ["未找到 Codex。点击一键安装 standalone 版。", "Codex was not found. Click Install to add the standalone version."],
  [
    "正在下载并安装 Codex，完成后将自动连接…",
    "Downloading and installing Codex. It will connect by itself when it is ready…",
  ],
  ["安装失败，请检查网络后重试。", "The installation failed. Check your network and try again."],
  ["无法连接 Codex，请重试。", "Could not connect to Codex. Try again."],
  [
    "standalone 版已安装，但缺少后台服务。请点击修复后台服务。",
    "The standalone version is installed, but its daemon is missing. Click Repair daemon.",
  ],
  [
    "正在修复 Codex 后台服务，完成后将自动连接…",
    "Repairing the Codex daemon. It will connect by itself when it is ready…",
  ],
  ["后台服务修复失败，请重试。", "The daemon could not be repaired. Try again."],
  ["当前无需安装 Codex", "Codex does not need to be installed now."],
  ["Codex 正在安装，请稍后重试", "Codex is being installed. Try again in a moment."],
  ["无法启动本机 Codex 后台服务：", "Could not start the local Codex daemon: "],
  ["正在连接 Codex…", "Connecting to Codex…"],
  ["无法连接 Codex", "Could not connect to Codex"],
  [
    "未找到 Codex CLI。请先安装 Codex，或设置 MOSSFERRY_CODEX_EXECUTABLE。",
    "Codex CLI was not found. Install Codex or set MOSSFERRY_CODEX_EXECUTABLE.",
  ],
  ["请在浏览器中完成 Codex 账号绑定", "Finish linking your Codex account in the browser."],
  [
    "CLI 尚未登录账号，无法连接。请先在终端运行 codex login，登录后重试 CLI 连接；或选择“使用账号登录”直接登录。",
    "The CLI is not signed in, so it cannot connect. Run codex login in a terminal, then try the CLI connection again. Or choose “Sign in with an account” to sign in directly.",
  ],
  [
    "已找到 Codex CLI。可读取 CLI 登录状态，或单独绑定此应用。",
    "Codex CLI was found. You can use its sign-in, or link this app separately.",
  ],
  ["账号已绑定，但 Codex 未返回可用模型", "The account is linked, but Codex returned no available models."],
  ["请先连接 Codex 并绑定账号", "Connect Codex and link an account first."],
  ["Codex 模型不可用，请重新选择", "The Codex model is unavailable. Choose another one."],
  ["Codex 推理强度不可用，请重新选择", "The Codex reasoning effort is unavailable. Choose another one."],
  [
    "父方框仍在执行，完成后才能从这里 fork",
    "The parent card is still running. You can fork from here when it has finished.",
  ],
  ["已断开 Codex", "Disconnected from Codex"],
  [
    "已断开 Codex 连接；已请求取消本应用任务，后台停止状态未确认",
    "Disconnected from Codex. The tasks of this app were asked to stop, but it is not confirmed that they did.",
  ],
  [
    "Codex 任务终止结果未确认，已断开 App Server 连接；共享后台任务可能仍在运行：",
    "Codex task termination was not confirmed. The App Server connection was closed; shared daemon tasks may still be running: ",
  ],
  [
    "Codex 任务终止结果未确认，已断开 App Server 连接：",
    "Codex task termination was not confirmed. The App Server connection was closed: ",
  ],
  ["Codex 执行失败", "The Codex run failed"],
  ["已取消", "Cancelled"],
  ["生成被应用退出中断", "The app closed before the final result was saved. Task status is unconfirmed."],
  [
    "应用关闭前未保存最终结果，任务状态待确认",
    "The app closed before the final result was saved. Task status is unconfirmed.",
  ],
  ["Agent 已确认任务中断", "The agent confirmed that the task was interrupted."],
  ["Agent 已确认任务失败", "The agent confirmed that the task failed."],
  ["Agent 仍在执行，正在等待最终结果", "The agent is still running. Waiting for the final result."],
];

/** An import is refused while the session runs. The interface shows these two as a state, not as an error. */
export const importRefusalMessages: readonly string[] = [
  "会话仍在执行，请先在 Codex 中停止或等待完成再导入",
  "会话仍有正在执行的轮次，请等待完成再导入",
];
