/*
 * Serves reads, writes and clears of an account's sealed drafts, one request at a time. Requests
 * pass through `serial`, which fixes the account, waits for a turn in the queue and hands the job
 * a fenced account. `run` then finds the rule for key and caller and works on a `DraftEntry`,
 * while `change` first holds a write or a clear against what is stored. Check and write share one
 * turn, so no other request of this store can come between them. Stored plans are announced to the
 * listeners of `onPlansChange`.
 */
import { join } from 'node:path'
import type { DraftAnswers, DraftKind, DraftRequest } from '../../../common/drafts/index.ts'
import { DesktopError, standardError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import {
  applyProjectOrganizationAction,
  emptyProjectOrganization,
  type ProjectOrganization,
  validateProjectOrganization,
} from '../../../common/projects/index.ts'
import type { PiecewiseSealer } from '../../../lib/files/sealed-store.ts'
import { type Clock, systemClock } from '../../../lib/pure/clock.ts'
import { Emitter, type Unsubscribe } from '../../../lib/pure/emitter.ts'
import { unreachable } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { type DraftAccount, DraftEntry } from './draft-entry.ts'
import { admitValue, type DraftCaller, draftKeys, invalidDraft, ruleFor } from './draft-keys.ts'
import { checkCloudOperation, checkPlanOperation, type DraftChange, plansWorkspaceAfter } from './pending-operations.ts'
import { stagedIdOf } from './staged-files.ts'

interface DraftStoreDependencies {
  /**
   * Holds one folder for each account, named by the SHA-256 of the account key.
   */
  root: string
  /** Throws while nobody is signed in. */
  accountKey(): string
  sealer: PiecewiseSealer
  clock?: Clock
}

interface UncheckedRequest {
  kind: DraftKind
  key: unknown
  value?: unknown
}

/** Without a `value` nothing is written. */
type PlansUpdate<Result> = (stored: unknown) => { value?: unknown; result: Result }

/** Small state of an account that must outlive the process, sealed, under the keys of `draft-keys.ts`. */
export class DraftStore {
  /**
   * One queue serves all keys, since the check of a cloud operation reads two of them and must
   * still hold when the write happens.
   */
  private readonly queue = new SerialQueue()
  private readonly events = new Emitter<{ plans: [workspace: unknown] }>()

  constructor(private readonly dependencies: DraftStoreDependencies) {}

  /** An internal caller reaches the share outboxes and nothing else; nobody else reaches those. */
  action<Request extends DraftRequest>(request: Request, internal?: boolean): Promise<DraftAnswers[Request['kind']]>
  /**
   * `internal` is an argument of its own and not a field of the request, so the content of a
   * request can't claim it.
   */
  action(request: DraftRequest, internal = false): Promise<unknown> {
    return this.serial(account => this.run(account, request, internal ? 'internal' : 'public'))
  }

  /** The same for what a page has sent: the key and the value are checked here. */
  windowAction<Kind extends DraftKind>(kind: Kind, key: unknown, value?: unknown): Promise<DraftAnswers[Kind]>
  windowAction(kind: DraftKind, key: unknown, value?: unknown): Promise<unknown> {
    return this.serial(account => this.run(account, { kind, key, value }, 'public'))
  }

  /** Reads, changes and writes the plans in one turn of the queue, past the rules that bind the window. */
  updatePlans<Result>(update: PlansUpdate<Result>, accountKey?: string): Promise<Result> {
    return this.serial(async account => {
      const entry = entryOf(account, draftKeys.plansWorkspace)
      // `update` must answer synchronously: on a promise, `value` and `result` would both be
      // undefined and nothing would be written. A failed write rejects, so `result` is given only
      // once the plans are stored.
      const { value, result } = update(await entry.read())
      if (value !== undefined) await this.writePlans(entry, value)
      return result
    }, accountKey)
  }

  /** The same under the rules of an ordinary write. */
  changePlans<Result>(update: PlansUpdate<Result>, accountKey?: string): Promise<Result> {
    return this.updatePlans(stored => {
      const { value, result } = update(stored)
      const change = { kind: 'write', key: draftKeys.plansWorkspace, value } as const
      // Without a value the rules aren't applied, so an update that only looks still works after
      // the cloud has taken over, when a change would throw.
      return { value: value === undefined ? value : plansWorkspaceAfter(change, stored), result }
    }, accountKey)
  }

  /**
   * Goes in as 'store', the one caller that the rule for this key admits; a request through
   * `action` or `windowAction` is refused.
   */
  migrationJournal(kind: 'read' | 'write' | 'clear', value?: unknown, accountKey?: string): Promise<unknown> {
    const key = draftKeys.plansMigrationJournal
    return this.serial(
      account => this.run(account, { kind, key, value: kind === 'write' ? value : undefined }, 'store'),
      accountKey,
    )
  }

  projectOrganization(action: unknown): Promise<ProjectOrganization> {
    return this.serial(async account => {
      const entry = entryOf(account, draftKeys.projectOrganization, 'store')
      const stored = (await entry.read()) ?? emptyProjectOrganization()
      // The rule for this key has no `isUsable`, so the check is made here. It throws before
      // anything is written, which leaves the stored record in place.
      if (!validateProjectOrganization(stored)) {
        throw new DesktopError('INVALID_DATA', '项目分组记录无法读取，请保留数据并重试。')
      }
      const next = applyProjectOrganizationAction(stored, action)
      // Compares identity: when the action gives back the very object that was stored, there is
      // nothing to save.
      if (next !== stored) await entry.write(next)
      return next
    })
  }

  onPlansChange(listener: (workspace: unknown) => void): Unsubscribe {
    return this.events.on('plans', listener)
  }

  flush(): Promise<void> {
    return this.queue.idle()
  }

  /** The account is taken now, so that a request made before a switch can never touch the next account's files. */
  private async serial<T>(
    job: (account: DraftAccount) => Promise<T>,
    accountKey = this.dependencies.accountKey(),
  ): Promise<T> {
    const { root, accountKey: currentKey, sealer, clock = systemClock } = this.dependencies
    // Matters when the caller passes a key that it took earlier; by default the key was read a
    // moment ago.
    if (accountKey !== currentKey()) throw standardError('SESSION_CHANGED')
    // Made before the wait in the queue, so that a switch during the wait is noticed as well.
    const fence = new Fence(() => [currentKey()])
    // Sealing takes time in which the account may change, so each step is followed by a check and
    // the job stops there instead of going on to the next file operation.
    const fencedSealer: PiecewiseSealer = {
      encrypt: text => fence.after(sealer.encrypt(text)),
      decrypt: bytes => fence.after(sealer.decrypt(bytes)),
      encryptInto: (file, pieces) => fence.after(sealer.encryptInto(file, pieces)),
      decryptFrom: (file, take) => fence.after(sealer.decryptFrom(file, take)),
    }
    // The check comes before the job touches a file, and `after` refuses the answer if the account
    // changed during the job. The folder comes from the key taken at the request, never from the
    // current one.
    return this.queue.run(() => {
      fence.check()
      return fence.after(job({ folder: join(root, sha256Hex(accountKey)), fence, sealer: fencedSealer, clock }))
    })
  }

  private async run(
    account: DraftAccount,
    { kind, key, value }: UncheckedRequest,
    caller: DraftCaller,
  ): Promise<unknown> {
    if (typeof key !== 'string') throw invalidDraft()
    // `ruleFor` throws on an unknown key, a wrong caller or a kind that the key doesn't allow, so
    // the cases below needn't check these again.
    const entry = new DraftEntry(account, key, ruleFor(key, kind, caller))
    switch (kind) {
      case 'read':
        return entry.read()
      case 'read-file':
        return entry.staged.read(stagedIdOf(value))
      case 'stage-file':
        return entry.staged.stage(value, entry.rule)
      case 'discard-file':
        await entry.discardFile(stagedIdOf(value))
        return null
      case 'write':
      case 'clear':
        await this.change(account, entry, { kind, key, value })
        return null
      default:
        return unreachable(kind)
    }
  }

  private async change(account: DraftAccount, entry: DraftEntry, change: DraftChange): Promise<void> {
    const { kind, key, value } = change
    // What the key can never hold is refused as such, whatever is pending.
    if (kind === 'write' && entry.rule.limit) admitValue(entry.rule, value)
    // A clear of the plans is a write too: over `{ plans: ['daily'], proposalDecisions: { first:
    // 'cancelled' } }` it stores no plans but keeps the decision.
    if (key === draftKeys.plansWorkspace) return this.writePlans(entry, plansWorkspaceAfter(change, await entry.read()))
    if (key === draftKeys.plansPending) checkPlanOperation(change, await entry.read())
    if (key === draftKeys.cloudComputerPending || key === draftKeys.cloudSidebarPending) {
      // Reads the entries directly, because a request through `action` would wait in the queue for
      // this very job to end.
      await checkCloudOperation(change, pendingKey => entryOf(account, pendingKey).read())
    }
    await (kind === 'write' ? entry.write(value) : entry.clear())
  }

  private async writePlans(entry: DraftEntry, workspace: unknown): Promise<void> {
    await entry.write(workspace)
    // Comes after the write, so listeners never hear of plans that failed to be stored.
    this.events.emit('plans', workspace)
  }
}

/**
 * 'read' is a kind that every key allows, and the rule found is the same for each kind, so the
 * entry can be written as well.
 */
function entryOf(account: DraftAccount, key: string, caller: DraftCaller = 'public'): DraftEntry {
  return new DraftEntry(account, key, ruleFor(key, 'read', caller))
}
