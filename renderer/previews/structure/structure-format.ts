export type StructureFormat = 'pdb' | 'mmcif'

/** The viewer has no reader for PQR, but finds the atoms in the columns that it shares with PDB. */
const formats = new Map<string, StructureFormat>([
  ['pdb', 'pdb'],
  ['ent', 'pdb'],
  ['pdbqt', 'pdb'],
  ['pqr', 'pdb'],
  ['cif', 'mmcif'],
  ['mmcif', 'mmcif'],
])

export function structureFormatOf(fileName: string): StructureFormat | undefined {
  const extension = fileName.slice(fileName.lastIndexOf('.') + 1)
  return formats.get(extension.trim().toLowerCase())
}
