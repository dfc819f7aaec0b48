import type { ComposerQueue } from './composer.ts'

/** Why a queue doesn't send by itself. The texts are stored and some are compared, so they can't be reworded. */
export const pauseReasons = {
  byUser: '已暂停队列',
  restarted: '重启后已暂停，正在核对消息状态。',
  notSent: '消息未发送',
  stopped: '用户请求停止当前执行',
  closed: '连接关闭，队列已暂停',
  archived: '会话已归档，恢复后可继续发送',
  restored: '会话已恢复，请核对待发送消息后继续',
  turnFailed: '上次执行失败',
  turnInterrupted: '上次执行已停止',
  notOpen: '切回此会话后点击继续发送',
  recovering: '正在恢复连接，消息已加入队列',
  busy: '等待当前操作完成后继续',
  executionLimit: '当前执行数量已达上限，请稍后继续',
  recoveryFailed: '自动恢复已结束，消息已保留',
  planWindowEnded: '本地计划执行时段结束',
  browserCancelled: '用户已取消网页操作',
  /** Only older state files have it. */
  permissionChanged: '权限已更改，请确认队列消息使用的新权限',
} as const

export function pauseQueue(queue: ComposerQueue, reason: string): void {
  queue.paused = reason
  queue.revision++
}
