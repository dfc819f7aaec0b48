import { readdir } from 'node:fs/promises'

export const entryKinds = { d: 'directory', f: 'file', l: 'link' } as const

/**
 * Folders first, and file2 before file10. Each entry is a key of `entryKinds` followed by the name: as one joined
 * text they pass between threads several times faster than as records.
 */
export async function readSortedFolder(path: string): Promise<string[]> {
  const folders: string[] = []
  const others: string[] = []
  const links = new Set<string>()
  for (const entry of await readdir(path, { withFileTypes: true })) {
    if (entry.isDirectory()) folders.push(entry.name)
    else others.push(entry.name)
    if (entry.isSymbolicLink()) links.add(entry.name)
  }
  const { compare } = new Intl.Collator(undefined, { numeric: true })
  // The collator is slow, and sorting a sorted list asks it least. Where there are very many names they are mostly one
  // series of numbers, which its length and the system's own order put right already.
  const sorted = (names: string[]) => names.sort((a, b) => a.length - b.length).sort(compare)
  return [
    ...sorted(folders).map(name => `d${name}`),
    ...sorted(others).map(name => (links.has(name) ? 'l' : 'f') + name),
  ]
}
