import type { DriveNode } from '../../../common/drive/index.ts'

const units = ['B', 'KB', 'MB', 'GB']

/** The steps are of 1024, although the units don't say so. */
export function formatCompactBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  const index = units.findLastIndex((_, power) => bytes >= 1024 ** power)
  return `${(bytes / 1024 ** index).toFixed(index === 1 ? 0 : 2)} ${units[index]}`
}

const timeFormat = new Intl.DateTimeFormat('zh-CN', {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
})

/** The service may leave the zone out, and then means UTC. */
export function formatNodeTime(isoTime: string): string {
  const time = Date.parse(/(Z|[+-]\d\d:\d\d)$/.test(isoTime) ? isoTime : `${isoTime}Z`)
  return Number.isNaN(time) ? '—' : timeFormat.format(time)
}

const extensionsByIcon = [
  ['FileType2', /\.pdf$/i],
  ['FileImage', /\.(png|jpe?g|webp|svg)$/i],
  ['FileSpreadsheet', /\.(csv|xlsx?)$/i],
  ['FileArchive', /\.(zip|gz|tar)$/i],
] as const

export function driveNodeIcon({ kind, name }: Pick<DriveNode, 'kind' | 'name'>) {
  if (kind === 'folder') return 'Folder'
  return extensionsByIcon.find(([, extensions]) => extensions.test(name))?.[0] ?? 'FileText'
}

/** How much of a name stands before its extension. A folder has none, and neither has `.env`. */
export function baseNameLength({ kind, name }: Pick<DriveNode, 'kind' | 'name'>): number {
  const dot = name.lastIndexOf('.')
  return kind === 'file' && dot > 0 && dot < name.length - 1 ? dot : name.length
}
