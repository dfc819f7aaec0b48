/*
 * Filters the directory's entries by code or by words, and returns one page of them with the
 * offset of the next.
 */
import type { DirectoryRequest, ResearchDirectory } from '../../../common/components/index.ts'

const pageSize = 50

export interface DirectoryArguments extends Pick<DirectoryRequest, 'locale'> {
  action: 'list' | 'search' | 'open'
  query?: string
  code?: string
  offset?: number
}

/** What the model is told of the entries that it asked for. */
export function directoryPage(
  directory: ResearchDirectory,
  { action, query = '', code, offset = 0 }: DirectoryArguments,
) {
  // An empty query is contained in every text, so `list` and `search` without one return all
  // entries.
  const wanted = query.trim().toLowerCase()
  const matches = directory.categories
    .flatMap(category => category.entries)
    .filter(entry => {
      // Codes must match exactly, with neither trimming nor lower-casing.
      if (action === 'open') return entry.code === code
      const { official_name, localized_name, description, topic_tags, search_aliases } = entry
      const words = [official_name, localized_name, description, ...topic_tags, ...search_aliases]
      return words.join(' ').toLowerCase().includes(wanted)
    })
  // With 120 matches, offset 50 gives entries 50 to 99 and `next_offset` 100; offset 100 gives the
  // last 20 and null.
  return {
    catalog_version: directory.catalog_version,
    entries: matches.slice(offset, offset + pageSize).map(entry => ({
      code: entry.code,
      name: entry.localized_name || entry.official_name,
      url: entry.url,
      resource_type: entry.resource_type,
    })),
    total: matches.length,
    next_offset: offset + pageSize < matches.length ? offset + pageSize : null,
    next_action:
      'Use official Playwright MCP browser_navigate with the selected URL to open it in the embedded browser.',
  }
}
