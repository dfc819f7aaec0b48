/*
 * Rebuilds the items of one turn from the runtime's history and swaps them in for the shown ones.
 * The pages are gathered in a local map first, so the host's state stays as it was until the whole
 * turn has been read and found to contain a deliverables call. A failure shows an error and leaves
 * the turn pending, whereas a lost fence or a different owner ends the work silently.
 */
import { type DisplayItem, turnIdOf } from '../../../common/conversation/index.ts'
import { threadFence } from '../request-host.ts'
import { type ReconciliationHost, turnItemPages } from './turn-item-pages.ts'

/**
 * The last registration of a turn wins, and only the history says which was the last: the window shows no deliverable
 * until the turn's items have been replaced by it. Never rejects.
 */
export async function reconcileDeliverables(host: ReconciliationHost, turnId: string): Promise<void> {
  const { client, owner } = host
  const { threadId } = host.state
  if (!client || !threadId) return
  const fence = threadFence(host)
  try {
    const items = new Map<string, DisplayItem>()
    for await (const entries of turnItemPages(client, threadId, turnId)) {
      // The fence is tested on both sides of `authorize`, as it may be lost during that wait as
      // well.
      if (!fence.holds || (await host.authorize()) !== owner || !fence.holds) return
      for (const entry of entries) {
        if (entry.turnId !== turnId) throw new Error('Unexpected turn')
        // This has to be the form of the shown ids, such as `t1:report`, or `replaceTurnItems`
        // would find no earlier version of the item.
        const id = `${turnId}:${entry.item.id}`
        items.set(id, host.projectItem(entry.item, id))
      }
    }
    if (![...items.values()].some(isDeliverablesCall)) throw new Error('Missing canonical deliverable call')
    if (!fence.holds) return
    const { state } = host
    state.items = replaceTurnItems(state.items, turnId, [...items.values()])
    state.deliverablesPendingTurns = state.deliverablesPendingTurns?.filter(id => id !== turnId)
    host.changed()
  } catch (error) {
    if (!fence.holds) return
    host.state.error = '交付文件清单的历史顺序暂未确认，请重新打开此会话。'
    host.changed()
    host.diagnostic(error)
  }
}

export function isDeliverablesCall({ type, text }: DisplayItem): boolean {
  return type === 'dynamicToolCall' && text === 'report_deliverables'
}

function replaceTurnItems(shown: DisplayItem[], turnId: string, canonical: DisplayItem[]): DisplayItem[] {
  const isOfTurn = ({ id }: DisplayItem) => turnIdOf(id) === turnId
  const previous = new Map(shown.filter(isOfTurn).map(item => [item.id, item]))
  const first = shown.findIndex(isOfTurn)
  const others = shown.filter(item => !isOfTurn(item))
  // Nothing before `first` belongs to the turn, so the index also fits `others`. With t0:a, t1:x,
  // t1:y, t2:a it is 1, and the new items land between t0:a and t2:a. A turn that isn't shown yet
  // goes to the end.
  return others.toSpliced(
    first < 0 ? others.length : first,
    0,
    ...canonical.map(item => withMedia(item, previous.get(item.id))),
  )
}

/** The history names a message's pictures, but doesn't hold them. */
function withMedia(item: DisplayItem, previous: DisplayItem | undefined): DisplayItem {
  if (item.type !== 'userMessage' || !previous) return item
  return { ...item, images: previous.images, attachments: previous.attachments ?? item.attachments }
}
