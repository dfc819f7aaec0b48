/*
 * Starts a copy of one session and, for copies that were interrupted, asks the runtime which
 * threads they made. `forkSession` hands `copySession` the shared record map and steps that go
 * through one fence, and returns only the part of the record that the window may see.
 */
import type { ForkOperation } from '../../../common/workbench/index.ts'
import type { SessionContext } from '../session-context.ts'
import { copyScope } from './copy-scope.ts'
import { type CopyRequest, copySession } from './copy-session.ts'
import { finishCopy } from './finish-copy.ts'
import { operationOf, reserveThread, unfinishedForks } from './fork-records.ts'
import { prepareCopy } from './prepare-copy.ts'

export async function forkSession(context: SessionContext, request: CopyRequest): Promise<ForkOperation> {
  const scope = copyScope(context)
  const { fence, rpc } = scope
  context.data.sessionForks ??= {}
  const record = await copySession(request, {
    records: context.data.sessionForks,
    rpc,
    check: () => fence.check(),
    persist: () => fence.after(context.persist()),
    prepare: () => prepareCopy(scope, request),
    finish: (record, copyId) => finishCopy(scope, record, copyId),
    report: context.report,
  })
  if (record.status === 'completed') await fence.after(context.list())
  return operationOf(record)
}

/** Learns which threads the interrupted copies have made, so that no other fork of their sources stays hidden. */
export async function reconcileForkReservations(context: SessionContext): Promise<void> {
  const fence = context.fence('ACCOUNT_CHANGED', '账号已切换。')
  let changed = false
  for (const record of unfinishedForks(context.data)) {
    const { status, sessionId, reservedThreadId, operationId } = record
    // A record that knows either id is already matched by it in `isIncompleteFork`.
    if (status === 'prepared' || sessionId || reservedThreadId) continue
    try {
      // The call stands left of `||` so that it still runs once `changed` is true.
      changed = reserveThread(record, await context.request('thread/forkReceipt/read', { operationId })) || changed
    } catch (error) {
      // After an account change the loop ends here; another failure costs only its own record.
      fence.check()
      context.report(error)
    }
  }
  if (changed) await fence.after(context.persist())
}
