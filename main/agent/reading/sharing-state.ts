/*
 * Makes a separate copy of the open conversation for sharing. Turns are completed from the history
 * first, then stored pictures are attached, and internal messages are dropped at the end. `Source`
 * carries the thread and a check through these steps, so that a change of conversation or a new
 * run stops the copy.
 */
import {
  type ConversationState,
  type DisplayItem,
  isActiveStatus,
  isMessage,
} from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { RuntimeItem } from '../../../common/runtime/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { isAutomationScreenshot, isBrowserCapture } from '../display/tool-kinds.ts'
import { hideInternalControlMessages } from '../messages/internal-control.ts'
import { sharingHistory } from '../messages/sharing-history.ts'
import { conversationFence, historyPageTimeoutMs, type ReadingHost, requireAccount } from './reading-host.ts'

interface Source {
  host: ReadingHost
  threadId: string
  check(): void
}

const sourceChanged = ['SHARE_SOURCE_CHANGED', '会话正在执行或已经变化，请结束后重新打开分享。'] as const
/**
 * Measured in characters of the data URLs, which are longer than the pictures' own bytes.
 */
const imageBudgetLength = 32 * MiB

/** A copy of the conversation in which every loaded turn is whole and has its pictures. */
export async function sharingState(host: ReadingHost): Promise<ConversationState> {
  await host.guard()
  const { owner } = host
  const source = sourceOf(host)
  // Later steps work on this clone, so the live state isn't touched.
  const state = structuredClone(host.state)
  const items = await withStoredImages(source, await wholeTurns(source, state))
  await requireAccount(host, owner, '账号已切换，请重新打开分享。')
  source.check()
  return { ...state, items: hideInternalControlMessages(items, host.userMessages) }
}

function sourceOf(host: ReadingHost): Source {
  const { threadId } = host.state
  if (!threadId) throw new DesktopError(...sourceChanged)
  const fence = conversationFence(host, ...sourceChanged)
  function check() {
    fence.check()
    // The fence watches the account, epoch and thread but not the status, so a turn that starts in
    // the same thread must be caught here.
    if (isActiveStatus(host.state.status)) throw new DesktopError(...sourceChanged)
  }
  check()
  return { host, threadId, check }
}

async function wholeTurns({ host, threadId, check }: Source, state: ConversationState): Promise<DisplayItem[]> {
  if (!state.navigation) return state.items
  const client = await host.connect()
  const paging = { threadId, limit: 100, sortDirection: 'asc' } as const
  return sharingHistory(state, {
    readPage: (turnId, cursor) =>
      client.request('thread/items/list', { ...paging, turnId, cursor }, historyPageTimeoutMs),
    // An item that isn't shared leaves an empty entry with its id and type: the command 'cat key'
    // is reduced to a blank 'commandExecution'.
    project: async item =>
      isShared(item) ? host.projectWithMedia(item, threadId) : { id: item.id, type: item.type, text: '', status: '' },
    check,
  })
}

/** Commands, patches and tool results stay on this computer. */
function isShared(item: RuntimeItem): boolean {
  return isMessage(item) || item.type === 'imageView' || isBrowserCapture(item) || isAutomationScreenshot(item)
}

async function withStoredImages({ host, threadId, check }: Source, items: DisplayItem[]): Promise<DisplayItem[]> {
  const result: DisplayItem[] = []
  let attachedLength = 0
  for (const item of items) {
    // The budget is compared before a picture is added, so the one that crosses it still goes in:
    // after 30 MiB a picture of 5 MiB is attached, and at 35 MiB no more follow. A missing `show`
    // counts as wanted.
    const isWanted = item.type === 'imageView' && item.imageView?.show !== false && attachedLength <= imageBudgetLength
    // A picture that is lost doesn't keep the rest from being shared.
    const image = isWanted && (await host.imageSnapshots?.inspect(threadId, item.id).catch(() => undefined))
    // Repeated for each item, because the conversation may change during the read before it.
    check()
    if (image) attachedLength += image.dataURL.length
    result.push(image ? { ...item, images: [{ name: image.name, dataURL: image.dataURL }] } : item)
  }
  return result
}
