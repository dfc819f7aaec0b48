import { HttpRefusal, refusalsOf } from '../http/http-refusal.ts'

/** Clients look for `REVOKED` and `EXPIRED` in the code of a failed read. */
export const refusal = refusalsOf({
  SNAPSHOT_NOT_FOUND: [404, '分享内容不存在。'],
  SNAPSHOT_NOT_READY: [409, '分享内容尚未准备完成。'],
  SNAPSHOT_REVOKED: [410, '分享内容已撤销。'],
  SHARE_NOT_FOUND: [404, '分享不存在或无权查看。'],
  SHARE_REVOKED: [410, '分享已撤销。'],
  SHARE_EXPIRED: [410, '分享已过期。'],
  SHARE_PERMISSION_DENIED: [403, '分享者没有开放此权限。'],
  SHARE_FORM_CONFLICT: [409, '此分享不能以这种形式发送。'],
  SHARE_FILE_NOT_FOUND: [404, '分享中没有这个文件。'],
  SHARE_FILE_MISMATCH: [422, '文件的大小或摘要与清单不一致。'],
  SHARE_SOURCE_CHANGED: [409, '分享来源已变化，请重新选择。'],
  SHARE_TOO_LARGE: [413, '每次最多分享 100 项，合计不超过 1 GiB。'],
  SHARE_STEP_AHEAD: [409, '前面的步骤尚未完成。'],
  FORWARD_BATCH_NOT_FOUND: [404, '转发记录不存在。'],
  LIBRARY_COPY_NOT_FOUND: [404, '保存任务不存在。'],
})

/** What `find` returns, or nothing where it is refused. */
export function unlessRefused<Found>(find: () => Found): Found | undefined {
  try {
    return find()
  } catch (error) {
    if (error instanceof HttpRefusal) return undefined
    throw error
  }
}
