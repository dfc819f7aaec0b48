/*
 * Holds the Chinese labels for task and entry phases and formats byte counts in binary units.
 */
import type { CloudEntryPhase, CloudTaskPhase } from '../../../common/drive/index.ts'
import { formatBytes } from '../../../lib/pure/sizes.ts'

export const transferTaskStateLabels: Record<CloudTaskPhase, string> = {
  scanning: '正在扫描',
  preflight: '正在预检空间',
  queued: '等待传输',
  transferring: '正在传输',
  paused: '已暂停',
  completed: '已完成',
  partial: '部分完成',
  cancelled: '已取消',
}

export const transferItemStateLabels: Record<CloudEntryPhase, string> = {
  queued: '等待',
  hashing: '校验内容',
  uploading: '上传中',
  confirming: '确认中',
  completed: '已完成',
  failed: '未完成',
  conflict: '名称冲突',
  'source-changed': '源文件已变化',
  quota: '空间不足',
  'parent-waiting': '等待父目录',
  skipped: '已跳过',
}

/**
 * TiB is the last unit, so larger figures stay in it: 1536 gives 1.5 KiB, and 2 ** 50 gives 1024.0
 * TiB.
 */
export function formatBinaryBytes(bytes: number): string {
  return formatBytes(bytes, ['B', 'KiB', 'MiB', 'GiB', 'TiB'])
}
