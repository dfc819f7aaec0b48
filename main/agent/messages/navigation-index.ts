/*
 * Reads a thread page by page and reduces it to the ids of its turns and the navigation entries
 * for its user messages, asynchronous agent messages and question calls. Items pass from the
 * checked page reader through a filter and the caller's projection, then through the hiding of
 * internal control messages into the merge. A failing check, a repeated cursor or a malformed page
 * rejects the whole load, so no partial index comes out.
 */
import { basename } from 'node:path'
import type { DisplayItem, NavigationIndex, SessionInteractions } from '../../../common/conversation/index.ts'
import type { HitlRecords } from '../../../common/questions/index.ts'
import type { ItemEntry, Page, RuntimeItem } from '../../../common/runtime/index.ts'
import { isQuestionCall } from '../display/tool-kinds.ts'
import { settleHitlRecords } from '../questions/index.ts'
import { runtimePages } from '../runtime-pages.ts'
import { hideInternalControlMessages, type UserMessageRecords } from './internal-control.ts'
import { navigationEntries } from './merge-history.ts'
import { imagePartsOf } from './message-images.ts'

export interface NavigationIndexDependencies {
  /** The thread's items, oldest first. */
  readPage(cursor: string | null): Promise<Page<ItemEntry>>
  /** Is given the item with its turn's id in front of its own. It needn't load media. */
  project(item: RuntimeItem): DisplayItem
  interactions: SessionInteractions | undefined
  userMessages: UserMessageRecords | undefined
  /** Throws when the session or the account has changed. */
  check(): void
}

/** Reads a whole thread for what the user said in it. */
export async function loadNavigationIndex(dependencies: NavigationIndexDependencies): Promise<NavigationIndex> {
  const { project, interactions, userMessages } = dependencies
  const turnIds = new Set<string>()
  const items: DisplayItem[] = []
  for await (const { turnId, item } of entriesOfThread(dependencies)) {
    // A turn counts even if none of its items is indexed. The set keeps the order of first
    // appearance.
    turnIds.add(turnId)
    // The image names are spread last, so they replace the images of the projection. An item
    // without images adds no such field and keeps what the projection gave.
    if (isIndexed(item)) items.push({ ...project({ ...item, id: `${turnId}:${item.id}` }), ...namedImagesOf(item) })
  }
  // Spread later, a record of the session wins over the one derived from the items for the same
  // key.
  const questions = { answers: interactions?.answers ?? {}, hitl: { ...recordsFrom(items), ...interactions?.hitl } }
  return {
    turnIds: [...turnIds],
    entries: navigationEntries(hideInternalControlMessages(items, userMessages), questions),
  }
}

async function* entriesOfThread({ readPage, check }: NavigationIndexDependencies) {
  async function checkedPage(cursor: string | null): Promise<Page<ItemEntry>> {
    // The check runs again after the read, because the session or account may change during the
    // wait.
    check()
    const page = await readPage(cursor)
    check()
    return page
  }
  const repeatedCursor = () => new Error('历史导航索引分页异常，请重新打开会话。')
  for await (const entries of runtimePages(checkedPage, repeatedCursor)) {
    if (!Array.isArray(entries)) throw new Error('历史导航索引暂时不可用，请重新打开会话。')
    yield* entries
  }
}

function isIndexed(item: RuntimeItem): boolean {
  return (
    item.type === 'userMessage' || (item.type === 'agentMessage' && item.delivery === 'async') || isQuestionCall(item)
  )
}

function namedImagesOf(item: RuntimeItem): Pick<DisplayItem, 'images'> {
  // A local image is named by the last part of its path, another by its place among the images,
  // counted from 1: the second becomes "图片 2".
  const images = imagePartsOf(item.type === 'userMessage' && item.content).map(({ type, path }, index) => ({
    name: type === 'localImage' && typeof path === 'string' ? basename(path) : `图片 ${index + 1}`,
  }))
  return images.length > 0 ? { images } : {}
}

/** For questions of which the session has no record. These serve only the index. */
function recordsFrom(items: readonly DisplayItem[]): HitlRecords {
  const records: HitlRecords = {}
  settleHitlRecords(items, () => records)
  for (const record of Object.values(records)) record.revision = 0
  return records
}
