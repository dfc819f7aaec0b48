/*
 * Returns the stored picture of an item in the open conversation and restores a lost browser
 * screenshot on the way. The stored copy is tried first; if that fails, the bytes are fetched from
 * the history, stored, and read back. Waits are followed by checks that the account and the thread
 * are still the same.
 */
import type { InspectedImage } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { KeyedSingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { type ListTurnItems, recoverHistoryImage } from '../images/screenshots.ts'
import { conversationFence, type ReadingHost, requireAccount } from './reading-host.ts'

const accountChanged = '账号已切换，请重新打开图像。'

/**
 * Keyed weakly, so that the entry doesn't keep a discarded host alive.
 */
const recoveries = new WeakMap<ReadingHost, KeyedSingleFlight<void>>()

/** The stored picture of an item. A screenshot whose copy is lost is fetched from the history again. */
export async function inspectImage(host: ReadingHost, itemId: string): Promise<InspectedImage> {
  await host.guard()
  const { owner, epoch, imageSnapshots: snapshots } = host
  const { threadId, items } = host.state
  const item = items.find(({ id, type, imageView }) => id === itemId && type === 'imageView' && imageView)
  if (!item || !threadId || !snapshots) throw new DesktopError('IMAGE_UNAVAILABLE', '此条记录未提供图像。')
  const fence = conversationFence(host, 'SESSION_CHANGED', '会话已切换，请重新打开图像。')

  const recover = async () => {
    const client = await fence.after(host.connect())
    const list: ListTurnItems = (page, timeoutMs) =>
      client.request('thread/items/list', { threadId, ...page }, timeoutMs)
    const bytes = await fence.after(recoverHistoryImage(itemId, list, () => fence.check()))
    // Asked before the bytes are stored, so that a picture fetched across a change of account
    // isn't saved.
    await requireAccount(host, owner, accountChanged)
    fence.check()
    await snapshots.captureBytes(threadId, itemId, bytes)
  }

  await fence.after(host.settleImageCaptures())
  const image = await snapshots.inspect(threadId, itemId).catch(async error => {
    fence.check()
    // Other pictures can't be recovered here, so their error goes to the caller unchanged.
    if (item.text !== 'browser_capture') throw error
    // Callers with the same key share one recovery, and each then reads the stored copy for
    // itself.
    await recoveriesOf(host).run(JSON.stringify([owner, epoch, threadId, itemId]), recover)
    return snapshots.inspect(threadId, itemId)
  })
  await requireAccount(host, owner, accountChanged)
  fence.check()
  return image
}

function recoveriesOf(host: ReadingHost): KeyedSingleFlight<void> {
  const running = recoveries.get(host) ?? new KeyedSingleFlight<void>()
  recoveries.set(host, running)
  return running
}
