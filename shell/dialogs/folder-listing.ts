/*
 * Turns one folder into the sorted entries that a dialog shows. The filters become lower-case
 * endings, links are followed through `kindOf`, and hidden or unwanted names are dropped before
 * the sorting. A folder that can't be read rejects to the caller, while a link that leads nowhere
 * just doesn't count as a folder.
 */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { FileFilter } from '../interface/dialogs.ts'
import type { FolderEntry } from '../wire/dialog-helper.ts'

export interface ListingRules {
  showFiles: boolean
  showHidden: boolean
  filters: readonly FileFilter[]
}

/** What can't be reached counts as missing. */
export async function kindOf(path: string): Promise<'folder' | 'file' | 'missing'> {
  const status = await stat(path).catch(() => undefined)
  if (!status) return 'missing'
  return status.isDirectory() ? 'folder' : 'file'
}

/** With the dot. Empty when every file passes. */
export function allowedExtensions(filters: readonly FileFilter[]): string[] {
  // One `*` in any filter lifts the limit for all: `csv` with `*` gives an empty list, `CSV` alone
  // gives `.csv`.
  const extensions = filters.flatMap(filter => filter.extensions)
  return extensions.includes('*') ? [] : extensions.map(extension => `.${extension.toLowerCase()}`)
}

/** Folders first, then by name. */
export async function listFolder(folder: string, rules: ListingRules): Promise<FolderEntry[]> {
  const extensions = allowedExtensions(rules.filters)
  const passes = (name: string) => extensions.length === 0 || extensions.some(end => name.toLowerCase().endsWith(end))
  const found = await readdir(folder, { withFileTypes: true })
  const entries = await Promise.all(
    found.map(async entry => {
      const path = join(folder, entry.name)
      // The entry describes the link and not its target, so a link needs a `stat` of its own.
      const isFolder = entry.isSymbolicLink() ? (await kindOf(path)) === 'folder' : entry.isDirectory()
      return { name: entry.name, path, isFolder }
    }),
  )
  // Numeric order puts `run 2` before `run 10`.
  const byName = new Intl.Collator('zh-CN', { numeric: true }).compare
  return entries
    .filter(({ name }) => rules.showHidden || !name.startsWith('.'))
    .filter(({ name, isFolder }) => isFolder || (rules.showFiles && passes(name)))
    .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || byName(a.name, b.name))
}
