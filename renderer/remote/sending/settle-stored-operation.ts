import { pause } from '../../base/index.ts'
import { cloudDraftsOf } from '../drafts/cloud-drafts-store.ts'
import { OperationEngine } from './operation-engine.ts'

const patienceMs = 3000

/**
 * The account has room for one stored operation. That of a view which was left may have been applied long ago, with
 * nobody there to see it. Waits for a moment for one that is still on its way.
 */
export async function settleStoredOperation(revision: number): Promise<void> {
  const engine = new OperationEngine({ revision, drafts: cloudDraftsOf(revision) })
  const waiting = new AbortController()
  engine.subscribe(() => ['idle', 'uncertain'].includes(engine.state.phase) && waiting.abort())
  const end = engine.start()
  await pause(patienceMs, waiting.signal).catch(() => {})
  end()
}
