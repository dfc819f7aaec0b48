import type { BusinessChange, BusinessChangePage, BusinessChangesEvent, ConversationRef } from '../account/index.ts'

export interface ConversationFilter {
  kind: ConversationRef['kind']
  id?: string
  ids?: readonly string[]
}

/** What a page of changes means for what is kept of the conversations that pass the filter. */
export function changeFeedEffect(page: BusinessChangePage, filter: ConversationFilter) {
  const changes = page.items.filter(change => changeItemMatchesScope(change, filter))
  const recalls = changes.filter(change => change.change_kind === 'recalled')
  return {
    invalidate: page.reset_required || changes.some(endsAccess),
    recalledIds: [...new Set(recalls.flatMap(change => change.message_id || []))],
  }
}

/** Whether something that was readable before this page may no longer be. */
export function withdrawsContent(page: BusinessChangePage): boolean {
  return page.reset_required || page.items.some(change => endsAccess(change) || change.change_kind === 'recalled')
}

export function collaborationChangeMatches(
  { domain, baseline, page }: BusinessChangesEvent,
  scope?: ConversationFilter,
): boolean {
  if (domain !== 'collaboration') return false
  if (baseline || page?.reset_required) return true
  return page?.items.some(change => !scope || changeItemMatchesScope(change, scope)) ?? false
}

/** Whether a list of this kind has to be read from its start, since an entry may have gone. */
export function changeInvalidatesKind(
  { domain, baseline, page }: BusinessChangesEvent,
  kind: ConversationRef['kind'],
): boolean {
  if (domain !== 'collaboration') return false
  if (baseline || page?.reset_required) return true
  return (
    page?.items.some(change => !isOfConversation(change) || (change.entity_type === kind && endsAccess(change))) ??
    false
  )
}

function endsAccess({ change_kind }: BusinessChange): boolean {
  return change_kind === 'removed' || change_kind === 'permission'
}

function isOfConversation({ entity_type }: BusinessChange): boolean {
  return entity_type === 'direct' || entity_type === 'group'
}

function changeItemMatchesScope(change: BusinessChange, { kind, id, ids }: ConversationFilter): boolean {
  const { entity_type, entity_id } = change
  // A change to anything else, such as a friendship, may touch any conversation.
  if (!isOfConversation(change)) return true
  return entity_type === kind && (id === undefined || id === entity_id) && (ids?.includes(entity_id) ?? true)
}
