/*
 * Carries out a copy as a series of saved steps, so that it can be taken up again after any
 * failure. A call finds or creates the record, reads the runtime's receipt for it, and lets
 * advance go from there through forked to completed. The record is saved before the fork is
 * requested, and the receipt decides whether a thread already exists, which keeps a retry from
 * forking twice. When a step fails, leaveUnfinished saves what is known for the next call.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { ForkReceipt } from '../../../common/runtime/index.ts'
import { matches } from '../../../lib/pure/records.ts'
import type { RuntimeClient } from '../../agent/index.ts'
import {
  type ForkRecord,
  findUnfinishedFork,
  forkConflict,
  isReceiptOf,
  isUnfinished,
  reserveThread,
} from './fork-records.ts'

export interface CopyRequest {
  operationId: string
  sourceSessionId: string
  projectId: string
}

/** Each wait fails when the account has changed meanwhile. */
export interface CopyPorts {
  records: Record<string, ForkRecord>
  rpc: RuntimeClient['request']
  /** Fails when the account has changed. */
  check(): void
  persist(): Promise<void>
  prepare(): Promise<ForkRecord>
  finish(record: ForkRecord, copyId: string): Promise<void>
  report(failure: unknown): void
}

const uuid = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

const messages = {
  failed: '复制失败，未创建副本。请检查源会话后重新复制。',
  forked: '复制已完成，正在同步；请重试完成同步。',
  uncertain: '复制结果待确认，请重试查询；不会重复创建副本。',
}

/** Takes a copy as far as it gets. Once there is a record, a failure shows in its status and isn't thrown. */
export async function copySession(request: CopyRequest, ports: CopyPorts): Promise<ForkRecord> {
  // The id becomes a key of the records, so its form is checked before any lookup.
  if (!matches(request.operationId, uuid)) throw invalidInput('复制操作标识无效。')
  const known = findRecord(request, ports.records)
  if (known && !isUnfinished(known)) return known

  // The known record may have another operation id than the request, and the receipt belongs to
  // the record's.
  const receipt = await readReceipt(known ?? request, ports).catch(() => {
    // If the account has changed, that error is thrown in place of the one about the runtime.
    ports.check()
    throw new DesktopError('FORK_UNAVAILABLE', '当前运行时暂不支持可靠复制会话，请更新后重试。')
  })
  // This stands outside the try, so a copy that can't be recorded is thrown and not shown as a
  // status.
  const record = known ?? (await createRecord(receipt, ports))
  try {
    await advance(record, receipt, ports)
  } catch (error) {
    // After a change of account this throws, and the record is left as it was.
    ports.check()
    ports.report(error)
    await leaveUnfinished(record, ports)
  }
  return record
}

/** A session has one copy under way at a time, whichever id the window has chosen. */
function findRecord({ operationId, sourceSessionId, projectId }: CopyRequest, records: CopyPorts['records']) {
  const record = records[operationId] ?? findUnfinishedFork({ sessionForks: records }, sourceSessionId)
  if (record && (record.sourceSessionId !== sourceSessionId || record.projectId !== projectId)) {
    throw forkConflict('复制操作与源会话不匹配。')
  }
  return record
}

async function createRecord(receipt: ForkReceipt, { records, prepare, persist }: CopyPorts): Promise<ForkRecord> {
  if (receipt.status !== 'notFound') throw forkConflict('复制操作已存在，请刷新后重试。')
  const record = await prepare()
  records[record.operationId] = record
  await persist()
  return record
}

async function advance(record: ForkRecord, receipt: ForkReceipt, ports: CopyPorts): Promise<void> {
  if (receipt.status !== 'notFound' && !isReceiptOf(record, receipt)) throw forkConflict('运行时复制回执不匹配。')
  // A record that already has its session skips the fork and only repeats the finishing.
  if (!record.sessionId) {
    if (receipt.status === 'failed') return moveTo(record, 'failed', ports, messages.failed)
    record.sessionId = await obtainThread(record, receipt, ports)
    await moveTo(record, 'forked', ports)
  }
  await ports.finish(record, record.sessionId)
  // The copy has its own by now, and this record is kept for good: also after both sessions are deleted.
  record.assets.messages = {}
  await moveTo(record, 'completed', ports)
}

async function obtainThread(record: ForkRecord, { status, threadId }: ForkReceipt, ports: CopyPorts): Promise<string> {
  if (threadId && ['completed', 'forked'].includes(status)) return threadId
  // Any other status may mean that a thread exists or is being made, so no new fork is requested.
  if (status !== 'notFound' && status !== 'prepared') throw new DesktopError('FORK_UNCERTAIN', messages.uncertain)

  // The doubt is saved before the request, so a crash during the fork doesn't leave a record that
  // looks untouched.
  await moveTo(record, 'uncertain', ports)
  const { thread } = await ports.rpc('thread/fork', record.params)
  const receipt = await readReceipt(record, ports)
  // The fork's own answer isn't enough: the receipt must name the same thread, or the copy stays
  // uncertain.
  if (receipt.status !== 'completed' || receipt.threadId !== thread.id || !isReceiptOf(record, receipt)) {
    throw new DesktopError('FORK_UNCERTAIN', '复制结果待确认，请重试查询。')
  }
  return thread.id
}

async function leaveUnfinished(record: ForkRecord, ports: CopyPorts): Promise<void> {
  // If the receipt can't be read, only a changed account stops this. Otherwise the status is saved
  // without a reservation.
  await readReceipt(record, ports).then(receipt => reserveThread(record, receipt), ports.check)
  const status = record.sessionId ? 'forked' : 'uncertain'
  await moveTo(record, status, ports, messages[status])
}

function moveTo(record: ForkRecord, status: ForkRecord['status'], { persist }: CopyPorts, message?: string) {
  record.status = status
  // Without a message the old one is cleared, so a completed copy doesn't keep the text of an
  // earlier failure.
  record.message = message
  return persist()
}

function readReceipt({ operationId }: CopyRequest, { rpc }: CopyPorts): Promise<ForkReceipt> {
  return rpc('thread/forkReceipt/read', { operationId })
}
