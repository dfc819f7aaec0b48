/*
 * Picks the viewer for a file by a chain of tests in which the first match wins.
 */
import type { PreviewFile } from '../../common/files/index.ts'
import { structureFormatOf } from './structure/structure-format.ts'

export type Viewer =
  | 'sequence'
  | 'image'
  | 'pdf'
  | 'audio'
  | 'video'
  | 'binary'
  | 'structure'
  | 'largeText'
  | 'table'
  | 'markdown'
  | 'text'

const maxParsedBytes = 1_048_576

export function chooseViewer({ kind, name, size = 0, sequence }: PreviewFile): Viewer {
  if (kind === 'sequence' && sequence) return 'sequence'
  if (kind !== 'sequence' && kind !== 'text' && kind !== 'csv') return kind
  // Stands before the size test, so a structure file of 2 MiB still gets its own viewer.
  if (structureFormatOf(name)) return 'structure'
  // Exactly 1,048,576 bytes still pass.
  if (size > maxParsedBytes) return 'largeText'
  if (kind === 'csv') return 'table'
  return /\.(?:md|markdown)$/i.test(name) ? 'markdown' : 'text'
}
