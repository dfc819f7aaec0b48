import { DesktopError } from '../../../common/errors/index.ts'
import { isHitlOpen } from '../../../common/questions/index.ts'
import { settleHitlRecords } from '../questions/settle-records.ts'
import { threadFence } from '../request-host.ts'
import { type ReconciliationHost, turnItemPages } from './turn-item-pages.ts'

const unsettled = (message: string) => new DesktopError('UNAVAILABLE', message)

/** Looks in the history for the answer that the runtime received. It sends nothing again. */
export async function reconcileHitl(
  host: ReconciliationHost,
  key: string,
  persist: () => Promise<void>,
): Promise<void> {
  const { client, owner } = host
  const { threadId } = host.state
  const findRecord = () => host.state.interactions?.hitl?.[key]
  const record = findRecord()
  if (!record?.turnId || !client || !threadId) throw unsettled('请重新打开会话以核对答复。')
  const fence = threadFence(host)
  const check = () => {
    if (!fence.holds) throw new Error('HITL_STALE')
  }

  for await (const entries of turnItemPages(client, threadId, record.turnId)) {
    check()
    if ((await host.authorize()) !== owner) throw new Error('OWNER_MISMATCH')
    check()
    const entry = entries.find(({ turnId, item }) => turnId === record.turnId && item.id === record.callId)
    if (!entry) continue
    const item = host.projectItem(entry.item, key)
    if (item.type !== 'hitl') throw new Error('HITL_HISTORY_MISMATCH')
    host.state.items = host.state.items.map(shown => (shown.id === key ? item : shown))
    // The question may lie on a page of the history that isn't loaded, where `changed` would never see it.
    settleHitlRecords([item], () => host.state.interactions?.hitl ?? {})
    host.changed()
    await persist()
    check()
    if (!isHitlOpen(findRecord() ?? record)) return
  }
  throw unsettled('暂未找到已接收答案的记录。不会自动重发，可停止后重新继续任务。')
}
