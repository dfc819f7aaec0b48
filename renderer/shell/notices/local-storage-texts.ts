/*
 * Turns the progress of restoring local data into a title and a detail for the user. The phase
 * picks the text; restoring also looks at the group, and a failure at its kind.
 */
import type { LocalStorageProgress, StorageFailureKind, StorageGroup } from '../../../common/local-storage-progress.ts'
import { unreachable } from '../../../lib/pure/records.ts'

interface ProgressTexts {
  title: string
  detail: string
}

const groupLabels: Record<StorageGroup, string> = {
  account: '登录信息',
  settings: '个人设置',
  drafts: '草稿',
  sessions: '会话列表',
  data: '本地数据',
}

const unfinished = '本地数据恢复未完成'

/**
 * A timeout has its own title because the wait goes on, while the other kinds share the one for an
 * unfinished restore.
 */
const failureTexts: Record<StorageFailureKind, ProgressTexts> = {
  timeout: { title: '仍在等待系统读取旧数据', detail: '请完成可能出现的系统授权，完成后会自动继续。原数据仍保留。' },
  authorization: { title: unfinished, detail: '请在恢复提示中重新打开应用，并在系统授权窗口中允许访问。' },
  read: { title: unfinished, detail: '原数据仍保留。可重新打开应用恢复；如仍失败，请复制诊断信息联系支持。' },
  data: { title: unfinished, detail: '原数据与备份已保留。请在恢复提示中重试，或退出后联系支持。' },
}

/**
 * A missing group or failure kind falls back to `data`, so restoring without a group reads
 * 正在恢复本地数据.
 */
export function describeLocalStorageProgress({ phase, failure, group }: LocalStorageProgress): ProgressTexts {
  switch (phase) {
    case 'checking':
      return { title: '正在检查本地数据', detail: '先准备登录和工作区需要的数据，其余内容会在使用时读取。' }
    case 'authorization':
      return { title: '正在等待系统读取旧数据', detail: '如出现系统授权窗口，请完成授权后继续。原数据会保留。' }
    case 'restoring':
      return { title: `正在恢复${groupLabels[group ?? 'data']}`, detail: '原数据与备份会保留，请稍候。' }
    case 'failed':
      return failureTexts[failure ?? 'data']
    case 'ready':
      return { title: '本地数据已准备好', detail: '正在恢复登录…' }
    default:
      return unreachable(phase)
  }
}
