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
  return [
    ...folders.sort(compare).map(name => `d${name}`),
    ...others.sort(compare).map(name => (links.has(name) ? 'l' : 'f') + name),
  ]
}
