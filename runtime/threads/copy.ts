/*
 * Copies a thread with its sub-agents up to a chosen turn, as an operation that can be repeated. A
 * receipt is saved first and fixes the copy's id; then pictures are copied as files, and last the
 * rows are written in one transaction that also marks the receipt completed. A receipt goes from
 * prepared to completed or failed, and neither of these is left again. Because the ids are the
 * same at every attempt, a retry works on what a broken one left.
 */
import { cpSync, existsSync } from 'node:fs'
import { type CheckedParams, noRolloutText } from '../../common/runtime/index.ts'
import { sha256Hex } from '../../lib/sha256.ts'
import type { Core } from '../core.ts'
import type { Store } from '../store/store.ts'
import type { NewThread, StoredThread } from '../store/threads.ts'
import type { StoredTurn } from '../store/turns.ts'
import { timeOrderedId } from '../time-ordered-id.ts'
import { RpcError } from '../wire/rpc-error.ts'
import { applySettings, withResolvedRoots } from './settings.ts'

type ForkParams = CheckedParams<'thread/fork'>

interface Member {
  sourceId: string
  copy: NewThread
  turns: StoredTurn[]
}

/** One operation makes one copy, however often it is asked for and wherever it was cut off before. */
export function copyThread(core: Core, params: ForkParams): StoredThread {
  const { store } = core
  // Committed before the work starts, so that the id outlives a crash. A refusal in here lies
  // outside the try and leaves the receipt unchanged.
  const receipt = store.database.transaction(() => reserve(core, params))
  const { threadId } = receipt
  if (receipt.status === 'completed') return store.threads.read(threadId)
  try {
    const members = membersOf(core, params, threadId)
    // Files don't roll back with the database, so they come first: a completed receipt then
    // implies that this step went through.
    for (const member of members) copyPictures(store, member)
    store.database.transaction(() => {
      for (const member of members) copyRows(store, member, members)
      store.copies.saveReceipt({ ...receipt, status: 'completed' })
    })
  } catch (error) {
    // Only a refusal is final. After any other failure the same operation may be tried again.
    if (error instanceof RpcError) store.copies.saveReceipt({ ...receipt, threadId: null, status: 'failed' })
    throw error
  }
  return store.threads.read(threadId)
}

function reserve({ store, clock }: Core, { operationId, threadId: sourceThreadId }: ForkParams) {
  const known = store.copies.readReceipt(operationId)
  if (known.sourceThreadId && known.sourceThreadId !== sourceThreadId) {
    throw new RpcError(`operation ${operationId} copies another thread`)
  }
  if (known.status === 'failed') throw new RpcError(`operation ${operationId} has failed`)
  const status = known.status === 'notFound' ? 'prepared' : known.status
  // A prepared receipt keeps its thread id, and an unknown operation gets a new one.
  const receipt = { operationId, sourceThreadId, threadId: known.threadId ?? timeOrderedId(clock.now()), status }
  store.copies.saveReceipt(receipt)
  return receipt
}

/** Sub-agents are copied too: the client can't sum up a turn that names agents outside its own tree. */
function membersOf({ store: { threads, turns }, config }: Core, params: ForkParams, copyId: string): Member[] {
  const source = threads.read(params.threadId)
  if (source.parentThreadId) throw new RpcError("A sub-agent can't be copied by itself")
  const rootTurns = turnsUpTo(turns.all(source.id), params)
  const cwd = params.cwd ?? source.cwd
  const settings = withResolvedRoots(applySettings(source.settings, params), cwd, config)
  const root = { ...source, id: copyId, cwd, settings, forkedFromId: source.id }
  // A sub-agent keeps just the turns that belong to a copied root turn. One that has none left is
  // dropped below.
  const children = threads.childrenOf(source.id).map(child => ({
    sourceId: child.id,
    copy: { ...child, id: childCopyId(copyId, child.id), cwd, parentThreadId: copyId },
    turns: turns.all(child.id).filter(({ record }) => rootTurns.some(({ turnId }) => turnId === record.rootTurnId)),
  }))
  const members = [{ sourceId: source.id, copy: root, turns: rootTurns }, ...children].filter(
    member => member.turns.length > 0,
  )
  // Only the turns being copied count: with turn 1 finished and turn 2 running, a copy up to turn
  // 1 goes through, and one without lastTurnId is refused.
  if (members.some(member => member.turns.some(({ record }) => record.status === 'inProgress'))) {
    throw new RpcError(`a turn is still running in thread ${source.id}`)
  }
  return members
}

function turnsUpTo(turns: StoredTurn[], { threadId, lastTurnId }: ForkParams): StoredTurn[] {
  if (turns.length === 0) throw new RpcError(noRolloutText + threadId)
  // findIndex gives -1 for an unknown turn, which becomes 0 and is refused. A turn at index 0
  // gives 1, so the chosen turn itself is included.
  const count = lastTurnId ? turns.findIndex(turn => turn.turnId === lastTurnId) + 1 : turns.length
  if (count === 0) throw new RpcError(`turn not found: ${lastTurnId}`)
  return turns.slice(0, count)
}

/** The same at every attempt, so that a second one finds what the first left behind. */
function childCopyId(copyId: string, childId: string): string {
  // In a 36-character UUID the first 24 characters end with the last hyphen, so the leading time
  // part stays and 12 hash digits fill the rest.
  return childId.slice(0, 24) + sha256Hex(copyId + childId).slice(0, 12)
}

function copyPictures({ rollouts }: Store, { sourceId, copy }: Member): void {
  const folder = rollouts.picturesFolderOf(sourceId)
  if (existsSync(folder)) cpSync(folder, rollouts.picturesFolderOf(copy.id), { recursive: true })
}

function copyRows(store: Store, { sourceId, copy, turns }: Member, members: Member[]): void {
  const { threads, items, copies, rollouts } = store
  threads.remove(copy.id)
  threads.create(copy, threads.toolsOf(sourceId))
  copies.copyHistory(
    sourceId,
    copy.id,
    turns.map(turn => turn.turnId),
  )
  if (members.length > 1) {
    // In each copy the ids of all members are swapped, its own included, so that a parent's
    // history points at the copied sub-agents.
    for (const other of members) copies.replaceThreadId(copy.id, other.sourceId, other.copy.id)
  }
  threads.noteActivity(copy.id)
  for (const { turnId, record } of turns) {
    // Read from the copy and after the ids were replaced, so the lines are made from the new rows
    // and not from the source's.
    const lines = [...items.walk(copy.id, turnId)].map(item => items.transcriptLine(turnId, item))
    rollouts.append(copy.id, [...lines, { type: 'turn', payload: record }])
  }
}
