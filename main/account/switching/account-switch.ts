/*
 * Carries out changes of account by running named steps of `SwitchSteps` around them. Switching
 * and logging out share one path: the remote host is paused, background work stops, the plan
 * scheduler is paused, the agents close, the old account's cloud cache is cleared, and then the
 * operation itself runs. A restore closes only the caches first and cleans up afterwards, once it
 * can compare the account keys. Steps that are run are awaited and may end the change, while steps
 * that are started are not awaited and only log a failure.
 */
import type { SettledAccountState } from '../../../common/account/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { logEvent, type Push } from '../../core/index.ts'
import type { AccountClient } from '../session/account-client.ts'
import { type SwitchStep, type SwitchStepContext, SwitchSteps } from './switch-steps.ts'

interface AccountSwitchDependencies {
  account: AccountClient
  /** While the flag is set, the gate refuses whatever needs an account. */
  state: { restoringAccount: boolean }
  push: Push
  confirmStops: boolean
}

const cacheSteps: SwitchStep[] = ['close-conversation-views', 'close-collaboration-images', 'close-avatars']

const backgroundSteps: SwitchStep[] = [
  'close-local-preview',
  'close-research-browser',
  ...cacheSteps,
  'stop-sandbox-tool',
  'stop-sandbox-jobs',
  'flush-research-groups',
]

const agentSteps: SwitchStep[] = ['close-sessions', 'close-single-task']

/** Stops the present account's work, in a fixed order, before anything may change whose account it is. */
export class AccountSwitch {
  readonly steps = new SwitchSteps()
  /**
   * Raised by each restore and each pause. A restore that finds another number after waiting knows
   * that it has been overtaken.
   */
  private restoreSerial = 0

  constructor(private readonly dependencies: AccountSwitchDependencies) {}

  async restoreAccount(): Promise<SettledAccountState> {
    const { account, state, push } = this.dependencies
    if (account.state().localOnly) return account.state()
    const serial = ++this.restoreSerial
    // Read before the restore, since afterwards the key may belong to another account.
    const previousKey = account.findAccountKey()
    state.restoringAccount = true
    try {
      await this.closeCaches()
      // A pause that came while the caches were closing holds.
      if (serial === this.restoreSerial) await account.restore()
    } finally {
      try {
        // Going from key 'a' to 'b', or to none, cleans up after 'a'; staying with 'a' keeps its
        // cache. This is checked even when the restore has thrown.
        if (previousKey && previousKey !== account.findAccountKey()) await this.cleanupCloudAccount(previousKey)
      } finally {
        // Restore 1, a pause (2) and a retry (3) can overlap. The first then ends with 1 against 3
        // and leaves the flag to the retry.
        if (serial === this.restoreSerial) state.restoringAccount = false
        push('vrd:account-restored')
        this.steps.start(['refresh-notices', 'flush-diagnostics'])
      }
    }
    if (account.signedInRevision !== undefined) this.steps.start(['reconcile-sandbox-jobs'])
    return account.state()
  }

  async recoverAccount(request: unknown): Promise<SettledAccountState> {
    // Comes before the busy check, because a pause is meant for a restore that is under way.
    if (request === 'pause') return this.pauseRestore()
    if (request !== 'retry') throw invalidInput('无效的恢复操作。')
    if (this.dependencies.state.restoringAccount) throw new DesktopError('BUSY', '正在恢复登录。')
    return this.restoreAccount()
  }

  async recoverConnection(): Promise<void> {
    const { account, push } = this.dependencies
    await account.recoverConnection()
    this.steps.start(['wake-diagnostics'])
    if (account.signedInRevision !== undefined) this.steps.start(['reconcile-sandbox-jobs'])
    push('vrd:account-restored')
  }

  switchAccount(operation: () => Promise<SettledAccountState>): Promise<SettledAccountState> {
    const { account, confirmStops } = this.dependencies
    return this.whilePaused('remote-host', async () => {
      // The key is taken before the operation replaces it, so that the cleanup concerns the
      // account being left.
      const context = { previousKey: account.findAccountKey(), confirmStops }
      await this.steps.run(['reset-file-drag'], context)
      const state = await this.leaveAccount(agentSteps, context, operation)
      this.steps.start(['flush-diagnostics', 'reconcile-sandbox-jobs', 'refresh-notices'])
      return state
    })
  }

  logout(request: unknown): Promise<SettledAccountState> {
    const { account } = this.dependencies
    return this.whilePaused('remote-host', async () => {
      const context = { previousKey: account.findAccountKey() }
      await this.steps.run(['reset-file-drag'], context)
      // Only the literal `true` counts. A rejected session check ends the logout here, before
      // background work or agents are stopped.
      if (fieldsOf(request).clearBrowserData === true) {
        await account.requireSession({ allowCached: true })
        await this.steps.run(['clear-browser-data'], context)
      }
      const state = await this.leaveAccount([...agentSteps, 'stop-runtime-check'], context, () => account.logout())
      this.steps.start(['refresh-notices'])
      return state
    })
  }

  closeCaches(): Promise<void> {
    return this.steps.run(cacheSteps)
  }

  private async pauseRestore(): Promise<SettledAccountState> {
    const { account, state } = this.dependencies
    // Raised before the caches close, so that a restore still waiting for its own caches skips
    // `account.restore()`.
    this.restoreSerial++
    try {
      await this.closeCaches()
    } finally {
      // No restore will clear the flag now, so not even a failure may leave it set.
      account.cancelRestore()
      state.restoringAccount = false
    }
    return account.state()
  }

  /**
   * A failing step keeps the later ones from running, so the operation doesn't start while an
   * earlier stop has failed. Settings are reset only after it succeeds.
   */
  private async leaveAccount(
    agents: SwitchStep[],
    context: SwitchStepContext,
    operation: () => Promise<SettledAccountState>,
  ): Promise<SettledAccountState> {
    await this.steps.run(backgroundSteps, context)
    return this.whilePaused('plan-scheduler', async () => {
      await this.steps.run([...agents, 'flush-drafts'], context)
      await this.cleanupCloudAccount(context.previousKey)
      const state = await operation()
      await this.steps.run(['reset-settings'], context)
      return state
    })
  }

  /**
   * Without a previous key only the drag and the transfers are dealt with. A failed pause is
   * passed on, but a failed clearing is logged and doesn't hold up the change.
   */
  private async cleanupCloudAccount(previousKey: string | undefined): Promise<void> {
    await this.steps.run(['reset-file-drag', 'pause-cloud-transfers'], { previousKey })
    if (!previousKey) return
    await this.steps
      .run(['clear-cloud-cache'], { previousKey })
      .catch(error => logEvent('cloud-cache-account-cleanup-failed', { error: String(error) }))
  }

  /**
   * The pause stands outside the `try`: if it fails, the work doesn't begin and no resume follows.
   * Once paused, the service is resumed whether the work succeeds or throws.
   */
  private async whilePaused<T>(service: 'remote-host' | 'plan-scheduler', work: () => Promise<T>): Promise<T> {
    await this.steps.run([`pause-${service}`])
    try {
      return await work()
    } finally {
      await this.steps.run([`resume-${service}`])
    }
  }
}
