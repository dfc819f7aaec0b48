/*
 * Turns a refusal code of the drive into an HTTP error with a fixed status and a message for the
 * user. The function only builds the error, so callers have to write `throw refusal(...)`.
 */
import { HttpRefusal } from '../http/http-refusal.ts'

/**
 * The keys form the type of permitted codes, so a mistyped code fails to compile. Here 422 stands
 * for unusable input, and 409 for a request that conflicts with the present state or with an
 * earlier request.
 */
const refusals = {
  CLOUD_NODE_NOT_FOUND: [404, '云盘项目不存在或已不可访问。'],
  CLOUD_PERMISSION_DENIED: [403, '当前没有执行此操作的权限。'],
  CLOUD_NAME_EXISTS: [409, '此目录已有同名项目。'],
  CLOUD_NAME_INVALID: [422, '名称不能包含斜杠或换行，也不能是“.”或“..”。'],
  CLOUD_NOT_A_FILE: [409, '请选择文件。'],
  CLOUD_NOT_A_FOLDER: [409, '请选择文件夹。'],
  CLOUD_CURSOR_INVALID: [422, '分页位置无效，请刷新。'],
  CLOUD_FOLDER_CYCLE: [409, '不能移动到自身或子文件夹。'],
  CLOUD_BATCH_NESTED: [409, '请只选择最外层的文件夹。'],
  CLOUD_MOVE_ROOT_OWNER: [403, '共享项目只能移动到有编辑权限的文件夹。'],
  CLOUD_ACL_REVISION_CONFLICT: [409, '权限已被其他设备更新。'],
  CLOUD_USER_NOT_FOUND: [404, '未找到该用户。'],
  CLOUD_OWNER_ACL: [409, '所有者权限不能修改。'],
  CLOUD_QUOTA_EXCEEDED: [409, '云盘可用空间不足。'],
  CLOUD_VERSION_CONFLICT: [409, '云盘中已有更新的版本，请核对后再保存。'],
  CLOUD_VERSION_NOT_FOUND: [404, '此版本不存在。'],
  CLOUD_OPERATION_NOT_FOUND: [404, '未找到此上传操作。'],
  CLOUD_UPLOAD_NOT_FOUND: [404, '未找到此上传。'],
  CLOUD_UPLOAD_NOT_PENDING: [409, '此上传已取消或已过期。'],
  CLOUD_OBJECT_NOT_READY: [409, '文件内容尚未上传。'],
  CLOUD_PARTS_INCOMPLETE: [409, '仍有分片尚未上传。'],
  IDEMPOTENCY_CONFLICT: [409, '此操作标识已用于其他请求。'],
} as const

export function refusal(code: keyof typeof refusals, detail?: Record<string, unknown>): HttpRefusal {
  const [status, message] = refusals[code]
  return new HttpRefusal(status, code, message, { detail })
}
