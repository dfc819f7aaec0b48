/*
 * English texts for the research browser: its directory, filters, search field and load states.
 * The type comes from the Chinese table, so the keys here have to follow that one.
 */
import type { Translation } from '../message-types.ts'
import type { researchBrowser as source } from '../zh-CN/research-browser.ts'

/**
 * `stale` is for a failed refresh with cached resources still on show, `failed` for a directory
 * that is unavailable.
 */
export const researchBrowser: Translation<typeof source> = {
  title: 'Research',
  directory: 'Research Resources',
  shortcuts: 'Quick Links',
  resourceType: 'Type',
  category: 'Category',
  filter: 'Find research resources',
  all: 'All',
  database: 'Databases',
  journal: 'Journals',
  publisher: 'Publishers',
  noResults: 'No matching resources',
  empty: 'No research resources yet',
  clearFilters: 'Clear filters',
  bingPlaceholder: 'Search with Bing',
  search: 'Search',
  invalidSearch: 'Invalid or overly long search',
  refresh: 'Refresh directory',
  loading: 'Loading directory…',
  stale: 'Refresh failed. Showing cached resources.',
  failed: 'Research directory is unavailable.',
  retry: 'Retry',
  address: 'Enter a URL or search',
  home: 'Research Home',
}
