/*
 * Builds changes and pages for tests, with defaults that the feed accepts; given fields are laid
 * over them, so a test names only what matters to it.
 */
import type { BusinessChange, BusinessChangePage } from '../../../common/account/index.ts'

export function aChange(given: Partial<BusinessChange> = {}): BusinessChange {
  return { event_id: 'e1', entity_type: 'node', entity_id: 'n1', revision: 1, change_kind: 'updated', ...given }
}

export function aPage(given: Partial<BusinessChangePage> = {}): BusinessChangePage {
  const empty = { next_cursor: 'cursor', has_more: false, reset_required: false, items: [] }
  return { schema_version: 'vrd.business-changes/v1', ...empty, ...given }
}
