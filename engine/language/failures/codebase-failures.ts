import type { FailureTable } from "#engine/shared/failures.ts";

/** What stands against the import of a public repository, and what a model is told when it reads one. */
export const codebaseFailures = {
  addressMissing: ["请输入在线仓库地址", "Enter the address of an online repository"],
  addressTooLong: ["在线仓库地址过长", "The repository address is too long"],
  addressInvalid: ["在线仓库地址格式无效", "This is not a valid repository address"],
  notHttps: ["在线仓库仅支持 HTTPS Git 地址", "Only HTTPS addresses of repositories are supported"],
  addressWithLogin: [
    "仓库地址不能包含用户名、密码或访问令牌",
    "The repository address must not contain a user name, password or access token",
  ],
  addressWithExtras: [
    "仓库地址不能包含端口、查询参数或片段",
    "The repository address must not contain a port, query or fragment",
  ],
  otherHost: [
    "在线仓库仅支持 GitHub、GitLab、Bitbucket、Gitee 或 Codeberg",
    "Only repositories on GitHub, GitLab, Bitbucket, Gitee and Codeberg are supported",
  ],
  noProjectPage: [
    "请输入 GitLab 项目主页地址（可包含 subgroup）",
    "Enter the address of a GitLab project’s main page (subgroups may be part of it)",
  ],
  noRepositoryPage: [
    "请输入标准的仓库主页地址（owner/repository）",
    "Enter the address of a repository’s main page (owner/repository)",
  ],
  pathEncodingInvalid: ["在线仓库地址包含无效的路径编码", "The repository address is not encoded correctly"],
  pathInvalid: ["在线仓库地址包含无效路径", "The repository address contains an invalid path"],
  nameMissing: ["在线仓库地址缺少有效的仓库名称", "The repository address lacks the repository’s name"],

  unreachable: ["无法连接代码托管平台", "The code hosting service cannot be reached"],
  timeout: [
    "读取在线 Codebase 超时，请检查网络后重试",
    "Reading the online codebase timed out. Check your connection and try again.",
  ],
  answerInvalid: [
    "代码托管平台返回了无效的仓库信息",
    "The code hosting service returned invalid information about the repository",
  ],
  noBranch: ["仓库没有可读取的默认分支", "The repository has no default branch that can be read"],
  notFound: [
    "仓库不存在、不是公开仓库，或地址不正确",
    "The repository does not exist, is not public, or the address is wrong",
  ],
  isPrivate: ["暂不支持需要登录的私有仓库", "Private repositories that need a sign-in are not supported yet"],
  giteeRefused: [
    "Gitee 要求验证或请求过于频繁，请稍后重试",
    "Gitee asks for verification or has received too many requests. Try again later.",
  ],
  refused: [
    "代码托管平台拒绝了请求或请求过于频繁，请稍后重试",
    "The code hosting service refused the request or has received too many. Try again later.",
  ],
  httpError: ["无法读取在线 Codebase（HTTP {status}）", "The online codebase cannot be read (HTTP {status})"],
  proxyInvalid: [
    "仓库下载代理返回了无效地址，已停止读取",
    "The download of the repository led to an invalid address and was stopped",
  ],
  proxyUntrusted: [
    "仓库下载代理指向了不受信任的地址，已停止读取",
    "The download of the repository led to an untrusted address and was stopped",
  ],
  redirected: [
    "仓库下载跳转到了不受信任的地址，已停止读取",
    "The download of the repository was redirected to an untrusted address and was stopped",
  ],

  notDownloaded: ["下载仓库快照失败", "The repository snapshot could not be downloaded"],
  downloadTimeout: [
    "下载仓库快照超时，请检查网络后重试",
    "The download of the repository snapshot timed out. Check your connection and try again.",
  ],
  archiveTooLarge: [
    "在线 Codebase 压缩包超过移动端 24MB 限制",
    "The compressed online codebase exceeds the limit of 24 MB on phones",
  ],
  noArchive: [
    "仓库没有返回有效 ZIP；若使用 Gitee，可能需要先在浏览器完成验证",
    "The repository did not return a valid ZIP file. Gitee may ask you to complete a verification in the browser first.",
  ],

  archiveDamaged: [
    "仓库 ZIP 已损坏、加密或格式不受支持",
    "The repository’s ZIP file is damaged, encrypted or of an unsupported format",
  ],
  tooManyEntries: [
    "在线 Codebase 文件数量过多，已停止读取",
    "The online codebase has too many files. Reading was stopped.",
  ],
  pathUnsafe: ["仓库 ZIP 包含不安全的文件路径", "The repository’s ZIP file contains an unsafe file path"],
  pathLeadsOut: [
    "仓库 ZIP 包含路径穿越或控制字符",
    "The repository’s ZIP file contains paths that lead out of it, or control characters",
  ],
  pathTwice: ["仓库 ZIP 包含重复文件路径", "The repository’s ZIP file contains a file path twice"],
  sizeUnsupported: [
    "仓库 ZIP 使用了移动端不支持的大小格式",
    "The repository’s ZIP file gives its sizes in a format that phones do not support",
  ],
  expandsTooFar: [
    "在线 Codebase 解压后过大或压缩比异常，已停止读取",
    "The online codebase is too large when unpacked, or compressed abnormally. Reading was stopped.",
  ],
  entryDamaged: ["无法解压仓库文件：{path}", "A file of the repository cannot be unpacked: {path}"],
  tooMuchText: [
    "在线 Codebase 可读取文本超过移动端 32MB 限制",
    "The readable text of the online codebase exceeds the limit of 32 MB on phones",
  ],
  tooManyFiles: ["在线 Codebase 可读取文本文件数量过多", "The online codebase has too many readable text files"],
  noText: ["仓库中没有可安全读取的 UTF-8 文本源码", "The repository has no UTF-8 source text that can be read safely"],

  storageNotOpened: ["无法打开 Codebase 存储", "The codebases on this device cannot be opened"],
  storageFailed: ["Codebase 数据库操作失败", "The codebases on this device cannot be read or saved"],
  storageFull: ["存储空间不足，Codebase 未保存", "There is not enough storage on this device for the codebase"],
  scanFailed: ["扫描 Codebase 文件失败", "The codebase’s files cannot be searched"],
  canvasIdInvalid: ["画布标识无效", "The canvas’s ID is not valid"],
  idInvalid: ["Codebase workspace标识无效", "The codebase’s ID is not valid"],
  tooManyCodebases: ["Codebase workspace 列表无效或数量过多", "There are too many codebases"],
  unavailable: [
    "Codebase workspace 不存在或已不可用，请重新添加",
    "The codebase is no longer available. Add it again.",
  ],

  notConnected: ["该 Codebase 未连接到当前画布", "This codebase is not connected to the current canvas"],
  stopped: ["已停止读取 Codebase", "Reading the codebase was stopped"],
  argumentInvalid: ["{name} 参数无效", "The argument {name} is not valid"],
  pathNotRelative: [
    "文件路径必须相对于 Codebase 根目录",
    "The file path must be relative to the codebase’s top folder",
  ],
  pathOutside: ["文件路径超出 Codebase 根目录", "The file path leads out of the codebase’s top folder"],
  pathUnknown: ["Codebase 路径不存在", "The codebase has no such path"],
  notFolder: ["目标路径不是目录", "The path is not a folder"],
  pathMissing: ["缺少文件路径", "The file path is missing"],
  fileUnknown: [
    "Codebase 文件不存在或不受隐私规则允许",
    "The codebase has no such file, or its privacy rules leave it out",
  ],
  queryMissing: ["搜索内容不能为空", "Enter something to search for"],
  queryTooLong: ["搜索内容过长", "The search text is too long"],
} as const satisfies FailureTable;
