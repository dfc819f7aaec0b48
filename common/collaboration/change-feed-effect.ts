import type { BusinessChange, BusinessChangePage, ConversationRef } from '../account/index.ts'

export interface ConversationFilter {
  kind: ConversationRef['kind']
  id?: string
  ids?: readonly string[]
}

/** What a page of changes means for what is kept of the conversations that pass the filter. */
export function changeFeedEffect(page: BusinessChangePage, filter: ConversationFilter) {
  const changes = page.items.filter(change => concerns(change, filter))
  const recalls = changes.filter(change => change.change_kind === 'recalled')
  return {
    invalidate: page.reset_required || changes.some(change => ['removed', 'permission'].includes(change.change_kind)),
    recalledIds: [...new Set(recalls.flatMap(change => change.message_id || []))],
  }
}

function concerns({ entity_type, entity_id }: BusinessChange, { kind, id, ids }: ConversationFilter): boolean {
  // A change to anything else, such as a friendship, may touch any conversation.
  if (entity_type !== 'direct' && entity_type !== 'group') return true
  return entity_type === kind && (id === undefined || id === entity_id) && (ids?.includes(entity_id) ?? true)
}
