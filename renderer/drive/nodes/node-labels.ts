/*
 * Derives what can be shown for a drive node from its plain values: a short size text, an icon
 * name and the length of the name without its extension.
 */
import type { DriveNode } from '../../../common/drive/index.ts'
import { formatBytes, MiB } from '../../../lib/pure/sizes.ts'
import { stemLength } from '../../../lib/pure/text/stem-length.ts'

export function formatCompactBytes(bytes: number): string {
  return formatBytes(bytes, ['B', 'KB', 'MB', 'GB'], bytes < MiB ? 0 : 2)
}

const extensionsByIcon = [
  ['FileType2', /\.pdf$/i],
  ['FileImage', /\.(png|jpe?g|webp|svg)$/i],
  ['FileSpreadsheet', /\.(csv|xlsx?)$/i],
  ['FileArchive', /\.(zip|gz|tar)$/i],
] as const

export function driveNodeIcon({ kind, name }: Pick<DriveNode, 'kind' | 'name'>) {
  // Asked before the patterns, so a folder named a.zip still gets the folder icon.
  if (kind === 'folder') return 'Folder'
  return extensionsByIcon.find(([, extensions]) => extensions.test(name))?.[0] ?? 'FileText'
}

/** How much of a name stands before its extension, which a folder hasn't. */
export function baseNameLength({ kind, name }: Pick<DriveNode, 'kind' | 'name'>): number {
  return kind === 'file' ? stemLength(name) : name.length
}
