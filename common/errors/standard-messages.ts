/** The sentences that many places share (see `standardError`), and those of failures that are thrown as a bare code. */
export const standardMessages = {
  CANCELLED: '已取消。',
  DESKTOP_SHUTDOWN_INCOMPLETE: '退出时部分服务未能正常收尾。',
  DISK_FULL: '磁盘空间不足，请清理出一些空间后重试。',
  DISK_READ_ONLY: '磁盘或文件夹为只读，请恢复写入权限后重试。',
  FILE_ACCESS_DENIED: '没有访问该文件的权限，请检查文件及所在文件夹的权限后重试。',
  HITL_STALE: '提问已变化，请重新读取后操作。',
  INVALID_INPUT: '请求内容无效，请检查后重试。',
  LOGIN_REQUIRED: '请先登录。',
  MCP_CONFIG_INVALID: 'MCP 配置文件 vrd-mcp.json 无效，请修正或移走后重试。',
  MCP_CONFIG_UNAVAILABLE: 'MCP 配置文件 vrd-mcp.json 暂时无法读取，请检查权限后重试。',
  MCP_CONFIG_UNSAFE: 'MCP 配置文件 vrd-mcp.json 不是普通文件或过大，未作更改。',
  NAME_TOO_LONG: '名称过长，请缩短后重试。',
  OWNER_MISMATCH: '此内容属于其他账号，请重新打开。',
  RUNTIME_DISCONNECTED: '与 Virelo 运行时的连接已断开，请重试。',
  RUNTIME_TIMEOUT: 'Virelo 运行时响应超时，请稍后重试。',
  SESSION_CHANGED: '账户已变更。',
  STALE_CONTROL: '页面的控制状态已变化，请刷新后重试。',
  TASK_UNAVAILABLE: '此任务已结束、已归档或不可用，请重新选择任务。',
  UI_NOT_VISIBLE: '窗口当前不可见，请先打开窗口。',
  WEB_INPUT_INVALID: '网页请求的内容无效，请检查后重试。',
}

export type StandardCode = keyof typeof standardMessages

/** For `SESSION_CHANGED`, where the user has just asked for something. */
export const accountChangedMessage = '账户已变更，请重新操作。'
