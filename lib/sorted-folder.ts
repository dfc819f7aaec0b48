import { readdir } from 'node:fs/promises'

/** Lists of names, as these pass between threads much faster than a record for each entry. */
export interface SortedFolder {
  /** Folders first, and file2 before file10. */
  names: string[]
  folders: Set<string>
  links: Set<string>
}

export async function readSortedFolder(path: string): Promise<SortedFolder> {
  const folders = new Set<string>()
  const links = new Set<string>()
  const others: string[] = []
  for (const entry of await readdir(path, { withFileTypes: true })) {
    if (entry.isDirectory()) folders.add(entry.name)
    else others.push(entry.name)
    if (entry.isSymbolicLink()) links.add(entry.name)
  }
  const { compare } = new Intl.Collator(undefined, { numeric: true })
  return { names: [...folders].sort(compare).concat(others.sort(compare)), folders, links }
}
