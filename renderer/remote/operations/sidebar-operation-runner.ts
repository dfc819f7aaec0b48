import { hasCode } from '../../../common/errors/index.ts'
import {
  type CloudSidebarOperation,
  projectKeyOf,
  validateCloudSidebarOperation,
} from '../../../common/projects/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import { pause, Store, valueOrThrow } from '../../base/index.ts'
import {
  CloudComputerClient,
  type CloudReceipt,
  type CloudSessionTarget,
  type CloudWorkspace,
  cloudErrorText,
  isCloudOperationNotFound,
  isFinalRefusal,
  projectOperationErrorText,
} from '../client/index.ts'
import { settleStoredOperation } from '../sending/settle-stored-operation.ts'
import { refusalTextOf, requestOf, syncNoteOf } from './sidebar-operation-rules.ts'

export interface SidebarOperationListeners {
  /** Gets the workspace that was read after an operation was applied. */
  onCatalog(workspace: CloudWorkspace): void
  onCreated(target: Required<CloudSessionTarget>): void
}

interface SidebarOperationFields {
  expectedRevision?: number
  patch?: { name?: string; description?: string }
  paths?: string[]
}

const key = 'cloud-sidebar-operation-v1'
const pollMs = 1200
const retryMs = 5000

/**
 * Carries out the sidebars' changes to cloud projects and sessions, one at a time. An operation is stored first and
 * posted only when the service has no record of it, so that a restart at any point leads to one effect.
 */
export class CloudSidebarOperationRunner extends Store<{ busy: boolean; error: string }> {
  private isReady = false
  private restoring = Promise.resolve()
  private isStoring = false
  private operation?: CloudSidebarOperation
  private outcome?: Deferred<boolean>
  private loop?: AbortController
  /** The operation that the user has begun and not navigated away from. */
  private watchedId?: string

  constructor(
    private readonly revision: number,
    private readonly listeners: SidebarOperationListeners,
  ) {
    super({ busy: true, error: '' })
  }

  protected override onStart(): void {
    this.endWithView(() => this.outcome?.resolve(false))
    this.restoring = this.restore()
  }

  readonly retry = (): void => {
    if (!this.isReady) void this.restore()
    else if (this.operation) this.follow(this.operation)
    // What was refused isn't tried again, but its notice has been read.
    else this.set({ error: '' })
  }

  /** A session that is still being made won't be opened. */
  readonly cancelNavigation = (): void => {
    this.watchedId = undefined
  }

  /** Whether the user waits for a new session in that project, and will be taken there. */
  isCreatingIn(projectKey: string): boolean {
    const { operation } = this
    if (operation?.kind !== 'session.create' || operation.id !== this.watchedId) return false
    return projectKeyOf(operation.target.projectId, operation.target.computerId) === projectKey
  }

  /** A new or restored session is `true` once it is stored; any other change once the workspace shows it. */
  async run(
    target: CloudSessionTarget,
    kind: CloudSidebarOperation['kind'],
    fields: SidebarOperationFields = {},
  ): Promise<boolean> {
    // Another page may ask for a session in the moment in which it opens this one.
    await this.restoring
    if (!this.isReady || this.operation || this.isStoring || this.ended) return false
    // The drafts store checks that the fields fit the kind.
    const operation = { id: newId(), target, kind, ...fields } as CloudSidebarOperation
    this.watchedId = operation.id
    if (!(await this.store(operation)) || this.ended) return false
    this.outcome = 'expectedRevision' in operation ? deferred() : undefined
    this.follow(operation)
    return this.outcome?.promise ?? true
  }

  private async store(value: CloudSidebarOperation): Promise<boolean> {
    const write = async () =>
      valueOrThrow(await window.desktop.businessDraft({ kind: 'write', key, revision: this.revision, value }))
    this.isStoring = true
    try {
      await write().catch(async failure => {
        if (!hasCode(failure, 'CLOUD_OPERATION_PENDING')) throw failure
        await settleStoredOperation(this.revision)
        await write()
      })
      this.set({ error: '' })
      return true
    } catch (failure) {
      this.set({ error: cloudErrorText(failure) })
      return false
    } finally {
      this.isStoring = false
    }
  }

  private async restore(): Promise<void> {
    try {
      const stored = valueOrThrow(await window.desktop.businessDraft({ kind: 'read', key, revision: this.revision }))
      if (stored !== null && !validateCloudSidebarOperation(stored)) throw new Error('The stored operation is invalid')
      if (this.isReady) return
      this.isReady = true
      this.set({ busy: stored !== null, error: '' })
      if (stored) this.follow(stored)
    } catch (failure) {
      this.set({ error: cloudErrorText(failure) })
    }
  }

  private follow(operation: CloudSidebarOperation): void {
    this.operation = operation
    this.set({ busy: true })
    this.loop?.abort()
    this.loop = new AbortController()
    const signal = AbortSignal.any([this.signal, this.loop.signal])
    // It rejects only when it is stopped.
    this.repeatRounds(operation, signal).catch(() => {})
  }

  private async repeatRounds(operation: CloudSidebarOperation, signal: AbortSignal): Promise<void> {
    for (;;) {
      const nextInMs = await this.round(operation, signal).catch(failure => {
        signal.throwIfAborted()
        this.set({ error: cloudErrorText(failure) })
        return retryMs
      })
      if (nextInMs === undefined) return
      await pause(nextInMs, signal)
    }
  }

  /** Returns how long to wait for the next round, if there is one. */
  private async round(operation: CloudSidebarOperation, signal: AbortSignal): Promise<number | undefined> {
    const client = new CloudComputerClient(this.revision, signal)
    let receipt = await client.receipt(operation.id).catch(failure => {
      if (!isCloudOperationNotFound(failure)) throw failure
    })
    try {
      receipt ??= await client.operation(operation.target.computerId, requestOf(operation))
    } catch (failure) {
      if (!isFinalRefusal(failure)) throw failure
      return this.giveUp(operation, refusalTextOf(failure), signal)
    }
    if (receipt.status === 'applied') return this.confirm(operation, receipt, signal)
    if (receipt.status === 'rejected')
      return this.giveUp(operation, projectOperationErrorText(receipt.result.code), signal)
    if (receipt.status !== 'uncertain') return this.goOn('')
    this.outcome?.resolve(false)
    this.set({ error: '云端操作结果待确认，请刷新核对原操作。' })
    return undefined
  }

  private async confirm(operation: CloudSidebarOperation, { result }: CloudReceipt, signal: AbortSignal) {
    const { id, kind, target } = operation
    const workspace = await new CloudComputerClient(this.revision, signal).workspace(target.computerId)
    this.listeners.onCatalog(workspace)
    const note = syncNoteOf(operation, result, workspace)
    if (note) return this.goOn(note)
    await this.drop(operation, '', signal)
    if (this.watchedId === id && kind === 'session.create' && result.session_id) {
      this.listeners.onCreated({ ...target, sessionId: result.session_id })
    }
    this.outcome?.resolve(true)
    return undefined
  }

  private async giveUp(operation: CloudSidebarOperation, error: string, signal: AbortSignal): Promise<undefined> {
    await this.drop(operation, error, signal)
    this.outcome?.resolve(false)
  }

  private goOn(error: string): number {
    this.set({ error })
    return pollMs
  }

  private async drop({ id }: CloudSidebarOperation, error: string, signal: AbortSignal): Promise<void> {
    const value = { operation_id: id }
    valueOrThrow(await window.desktop.businessDraft({ kind: 'clear', key, revision: this.revision, value }))
    signal.throwIfAborted()
    this.operation = undefined
    this.set({ busy: false, error })
  }
}
