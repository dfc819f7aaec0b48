/*
 * Owns the change between no account and a loaded one. `ready` authorizes, loads the state if the
 * owner differs, then starts the catalogue and brings projects and sessions in line with it.
 * `close` stops recoveries, connections and the catalogue before it empties the context. Both work
 * on the shared context, whose `closeCount` and `data` are marks of its fences, so work begun
 * under an earlier account fails once either changes.
 */
import { join } from 'node:path'
import { isRecovering } from '../../common/conversation/index.ts'
import { DesktopError, standardError } from '../../common/errors/index.ts'
import { pauseReasons } from '../../common/workbench/index.ts'
import { SingleFlight } from '../../lib/pure/waiting/single-flight.ts'
import type { AgentConnection, AttachedRecovery } from '../agent/index.ts'
import { startCatalog } from './catalog/catalog-runtime.ts'
import { loadProjects } from './catalog/listings.ts'
import { migrate } from './catalog/migrate.ts'
import { reconcileSessionCatalog } from './catalog/reconcile.ts'
import { reconcileForkReservations } from './copies/fork-session.ts'
import type { SessionContext } from './session-context.ts'
import { emptyDesktopState } from './state/desktop-state.ts'
import { repairAfterRestart } from './state/restart-repair.ts'
import { readDesktopState, StateFile } from './state/state-file.ts'

/** Loads the signed-in account when it is first needed, and closes it again. */
export class AccountLoader {
  private readonly starting = new SingleFlight<void>()
  private closing: Promise<void> | undefined
  private hasEnded = false

  constructor(private readonly context: SessionContext) {}

  get isClosing(): boolean {
    return this.closing !== undefined
  }

  /**
   * Callers that arrive during a start share it. Later ones run the steps again, and those already
   * done, such as loading the same owner, are skipped.
   */
  ready(): Promise<void> {
    return this.starting.run(() => this.start())
  }

  /** Everything is closed whatever fails, and the first failure is thrown afterwards. */
  close(confirmStops = false): Promise<void> {
    // A second caller joins the close in progress. The field is cleared when it settles, so
    // `isClosing` turns false after a failure too.
    this.closing ??= this.closeAccount(confirmStops).finally(() => {
      this.closing = undefined
    })
    return this.closing
  }

  /** For good: a request that is still queued starts no runtime that would outlive the application. */
  async end(): Promise<void> {
    // Set before closing, so that a start which is waiting meets `refuseAfterEnd` when it goes on.
    this.hasEnded = true
    try {
      await this.close(true)
    } finally {
      await this.ready().catch(() => {
        // It is only waited for, since a start in progress stops its own runtime.
      })
    }
  }

  private async start(): Promise<void> {
    const { context } = this
    // Its failure belongs to whoever asked for it.
    await this.closing?.catch(() => {})
    this.refuseAfterEnd()
    const accountKey = await context.fence().after(context.authorize())
    if (accountKey !== context.owner) await this.load(accountKey)
    // Made only now, because `load` replaces `data` and would break a fence made earlier.
    const fence = context.fence()
    if (!context.catalog) await startCatalog(context, fence)
    await loadProjects(context)
    if (!context.data.migrated) await migrate(context)
    await reconcileForkReservations(context)
    // Saved only when reconciling reports that there is something to save.
    if (await reconcileSessionCatalog(context)) await fence.after(context.persist())
  }

  private async load(accountKey: string): Promise<void> {
    const { context } = this
    const { agentHost, sealer } = context.dependencies
    // The former account is closed before the new one's file is read. The fence for reading is
    // made after that, since closing raises `closeCount`.
    if (context.owner) await this.close()
    // Asked again, as the application may have begun to quit while the former account was closing.
    this.refuseAfterEnd()
    const home = join(agentHost.homeRoot, accountKey)
    const data = await context.fence().after(readDesktopState(home, sealer))
    // The sign-in may have changed during the read. No wait follows this check, so file, owner and
    // data change together and no other code sees a mixture.
    if (context.dependencies.localAuthorize() !== accountKey) throw standardError('SESSION_CHANGED')
    repairAfterRestart(data)
    context.file = new StateFile({ home, sealer, data, onError: context.report })
    context.owner = accountKey
    context.data = data
  }

  refuseAfterEnd(): void {
    if (this.hasEnded) throw new DesktopError('SHUTTING_DOWN', '应用正在退出。')
  }

  private async closeAccount(confirmStops: boolean): Promise<void> {
    const { context } = this
    const failures: unknown[] = []
    // Collects an error instead of throwing, so the steps after it still run. Missing work is
    // skipped.
    const attempt = (work: Promise<unknown> | undefined) => work?.catch(error => failures.push(error))
    // Raised before the first wait, so that fences made earlier fail from here on.
    context.closeCount++
    context.memory.close()
    const skillsClosed = context.skills.close().catch(context.report)
    if (!context.owner) return skillsClosed

    // Noted before the loop below cancels them, since afterwards the snapshots may no longer show
    // a recovery.
    const recovering = [...context.recoveries].filter(([, { coordinator }]) => isRecovering(coordinator.snapshot))
    for (const { coordinator } of context.recoveries.values()) {
      await coordinator.cancel().catch(context.report)
      coordinator.close()
    }
    for (const queue of Object.values(context.data.composers)) {
      // Queues without items keep their state. This has to happen while `data` is still the
      // account's, before `forget` replaces it.
      if (queue.items.length > 0) queue.paused = pauseReasons.closed
    }
    await context.file?.idle()
    // Comes before the connections are closed, because it needs them to stop the turn.
    for (const [connection, recovery] of recovering) await stopRecovering(connection, recovery).catch(context.report)
    for (const connection of context.opener.allConnections()) await attempt(connection.close(confirmStops))
    await attempt(context.catalog?.stop())
    await skillsClosed

    // Held here because `forget` clears it from the context, and it is closed only after that.
    const { file } = context
    this.forget()
    await attempt(file?.close())
    // Sent once the context is empty, so listeners don't read the closed account's state. It is
    // sent even if a step failed.
    context.events.emit('change')
    if (failures.length > 0) throw failures[0]
  }

  private forget(): void {
    const { context } = this
    const { runtimes, recoveries, sessionLoadErrors, stopVersions, cloudQueueAccess } = context
    // Emptied in place, so whoever holds one of these collections sees it empty too.
    for (const map of [runtimes, recoveries, sessionLoadErrors, stopVersions, cloudQueueAccess]) map.clear()
    context.owner = ''
    context.data = emptyDesktopState()
    context.file = undefined
    context.catalog = null
    context.projects = []
    context.sessions = []
    context.nextCursor = null
    context.select(null, null)
  }
}

/** The user can have the turn of a cancelled recovery resumed only where its stop is confirmed. */
async function stopRecovering(connection: AgentConnection, { coordinator }: AttachedRecovery): Promise<void> {
  await connection.stop()
  // `stop` can return without the stop being confirmed; then the recovery is left unconfirmed.
  if (!connection.stopUnconfirmed) await coordinator.confirmStopped()
}
