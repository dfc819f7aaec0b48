import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { pause, perRevision } from '../../base/index.ts'
import { cloudDraftsOf } from '../drafts/cloud-drafts-store.ts'
import { OperationEngine } from './operation-engine.ts'

const patienceMs = 3000

const enginesInView = perRevision(() => new Set<OperationEngine>())

/** Until the returned function is called, what this engine follows is left to it: its view moves with the drafts. */
export function settleInView(revision: number, engine: OperationEngine): Unsubscribe {
  const engines = enginesInView(revision)
  engines.add(engine)
  return () => engines.delete(engine)
}

/**
 * The account has room for one stored operation. That of a view which was left may have been applied long ago, with
 * nobody there to see it. Waits for a moment for one that is still on its way.
 */
export async function settleStoredOperation(revision: number): Promise<void> {
  const shown = [...enginesInView(revision)].find(({ state }) => state.phase !== 'idle')
  const engine = shown ?? new OperationEngine({ revision, drafts: cloudDraftsOf(revision) })
  const isSettled = () => ['idle', 'uncertain'].includes(engine.state.phase)
  const waiting = new AbortController()
  const stopListening = engine.subscribe(() => isSettled() && waiting.abort())
  const end = shown ? stopListening : engine.start()
  if (!isSettled()) await pause(patienceMs, waiting.signal).catch(() => {})
  end()
}
