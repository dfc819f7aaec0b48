import type { PreviewFile } from '../../common/files/index.ts'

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

const structureExtensions = ['pdb', 'ent', 'pdbqt', 'pqr', 'cif', 'mmcif']
const maxParsedBytes = 1_048_576

export function chooseViewer({ kind, name, size = 0, sequence }: PreviewFile): Viewer {
  if (kind === 'sequence' && sequence) return 'sequence'
  if (kind !== 'sequence' && kind !== 'text' && kind !== 'csv') return kind
  if (isStructureExtension(name.slice(name.lastIndexOf('.') + 1))) return 'structure'
  if (size > maxParsedBytes) return 'largeText'
  if (kind === 'csv') return 'table'
  return /\.(?:md|markdown)$/i.test(name) ? 'markdown' : 'text'
}

function isStructureExtension(extension: string): boolean {
  return structureExtensions.includes(extension.trim().toLowerCase())
}
