import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { Fence } from '../../../common/fence.ts'
import { type AttentionCounts, countAttention, type TaskStatusEntry } from '../../../common/workbench/index.ts'
import { readThreadCatalog } from '../../agent/index.ts'
import { reconcileSessionCatalog, reconcileStoredState } from '../catalog/reconcile.ts'
import type { SessionContext } from '../session-context.ts'
import { readDesktopState } from '../state/state-file.ts'
import { candidateIds, type TaskScope, taskEntries } from './task-entries.ts'

/** The sessions of all projects that need the user or have something to report. It starts no runtime. */
export async function taskStatus(context: SessionContext, accountKey: string): Promise<TaskStatusEntry[]> {
  const { agentHost, accountRevision } = context.dependencies
  const revision = accountRevision()
  function checkAccount(): void {
    if (!context.isSignedIn(accountKey) || accountRevision() !== revision) throw new Error('OWNER_MISMATCH')
  }

  checkAccount()
  const home = join(agentHost.homeRoot, accountKey)
  // With thousands of sessions each step takes its milliseconds, so the window gets a turn in between. Readings that
  // ran side by side would take their steps in the same turns.
  return context.statusReadings.run(async () => {
    await setImmediate()
    checkAccount()
    const reading = accountKey === context.owner ? loadedScope(context) : storedScope(context, accountKey, home)
    const scope = await reading.finally(checkAccount)
    await setImmediate()
    const ids = candidateIds(scope)
    const catalog = await readThreadCatalog(home, ids)
    await setImmediate()
    checkAccount()
    const entries = taskEntries(scope, ids, catalog)
    await setImmediate()
    checkAccount()
    return entries
  })
}

/** How many sessions have something that the user hasn't seen. */
export async function attentionCounts(context: SessionContext): Promise<AttentionCounts> {
  const { localAuthorize, accountRevision } = context.dependencies
  const fence = new Fence(() => [accountRevision()], 'ACCOUNT_CHANGED', '账号已切换。')
  return countAttention(await fence.after(taskStatus(context, localAuthorize())))
}

async function loadedScope(context: SessionContext): Promise<TaskScope> {
  await reconcileSessionCatalog(context)
  const { owner, data, runtimes, sessions, projects, statusVersions, agentTreeOf } = context
  return { owner, data, runtimes, sessions, projects, statusVersions, agentTreeOf }
}

async function storedScope(context: SessionContext, owner: string, home: string): Promise<TaskScope> {
  const { dependencies, statusVersions } = context
  const data = await readDesktopState(home, dependencies.sealer)
  await reconcileStoredState(data, home)
  return { owner, data, runtimes: new Map(), sessions: [], projects: [], statusVersions, agentTreeOf: () => undefined }
}
