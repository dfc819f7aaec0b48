/*
 * Carries out what a relay's claim brings: at most one workspace operation, and a list of reads.
 * initialize has to come before the first tick, because it loads the journal that recognizes
 * repeated operations and refills the receipt outbox from it. A tick goes through the operation,
 * waiting receipts, the catalog and the reads in that order, and a throw in one step skips the
 * rest. Liveness is asked for again along the way, so that closing stops work that is already
 * under way.
 */
import type { OperationReceipt, RemoteScope, RemoteWorkspaceOperation } from '../../../common/remote/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { type IsLive, remoteDisabled } from '../workspace/remote-access.ts'
import type { RemoteWorkspace } from '../workspace/remote-workspace.ts'
import { answerRead, type ClaimedRead } from './answer-read.ts'
import { CatalogPublisher } from './catalog-publisher.ts'
import { RemoteDirectoryBrowser } from './directory-browser.ts'
import { failureReceipt, type JournalEntry, OperationJournal } from './operation-journal.ts'
import { prepareProjectFolder } from './project-folder.ts'
import { isReceiptId, ReceiptOutbox, type RelayRequest } from './receipt-outbox.ts'

export interface WorkspaceClaim {
  operation?: RemoteWorkspaceOperation
  reads?: ClaimedRead[]
}

interface WorkspaceBridgeDependencies {
  workspace: RemoteWorkspace
  scope: RemoteScope
  journalPath: string
  request: RelayRequest
  isLive: IsLive
  clock: Clock
}

/** Does the work that a host's claims bring, and each operation at most once. See README.md. */
export class RemoteWorkspaceBridge {
  private readonly journal: OperationJournal
  private readonly receipts: ReceiptOutbox
  private readonly browser: RemoteDirectoryBrowser
  private readonly catalog: CatalogPublisher
  private unsubscribe: Unsubscribe | undefined
  private isExecuting = false
  private isClosed = false

  constructor(private readonly dependencies: WorkspaceBridgeDependencies) {
    const { workspace, scope, journalPath, request, clock } = dependencies
    const { stamp, validateWorkspace } = workspace
    const projectRoots = () => workspace.roots(scope, this.isLive)
    this.journal = new OperationJournal(journalPath)
    this.receipts = new ReceiptOutbox(request, '/host/workspace/operations')
    // Field initializers run before the constructor body, so check and isLive exist here although
    // they are declared further down.
    this.browser = new RemoteDirectoryBrowser({ scope, projectRoots, validateWorkspace, check: this.check })
    this.catalog = new CatalogPublisher({ build: () => workspace.catalog(scope, this.isLive), stamp, request, clock })
  }

  async initialize(): Promise<void> {
    await this.journal.load()
    // The receipts of earlier runs are queued again, since the journal alone doesn't tell here
    // whether the relay got them.
    for (const [id, { receipt }] of this.journal.entries) this.receipts.add(id, receipt)
    this.unsubscribe = this.dependencies.workspace.onChange(() => this.catalog.noteChange())
  }

  /** What a failure leaves undone comes again with a later claim. */
  async tick({ operation, reads = [] }: WorkspaceClaim): Promise<void> {
    this.check()
    if (operation) await this.execute(operation)
    await this.receipts.sendSome()
    await this.catalog.publishIfDue()
    for (const read of reads) await this.answer(read)
  }

  close(): Promise<void> {
    // Set before anything is awaited, so that running work fails at its next check.
    this.isClosed = true
    this.unsubscribe?.()
    return this.journal.close()
  }

  private readonly isLive = () => !this.isClosed && this.dependencies.isLive()

  private readonly check = () => {
    if (!this.isLive()) throw remoteDisabled()
  }

  private async execute(operation: RemoteWorkspaceOperation): Promise<void> {
    const id = operation.operation_id
    // An operation that arrives while another runs is dropped without a receipt, even if its id is
    // in the journal. Nothing is awaited between this test and setting the flag, so two ticks
    // can't both pass.
    if (this.isExecuting || !isReceiptId(id)) return
    // An id that the journal knows is not performed again: its stored receipt is just sent once
    // more.
    const { receipt } = this.journal.entries.get(id) ?? (await this.executeOnce(operation))
    this.receipts.add(id, receipt)
    await this.receipts.send(id)
  }

  private async executeOnce(operation: RemoteWorkspaceOperation): Promise<JournalEntry> {
    this.isExecuting = true
    try {
      const entry = await this.journal.prepare(operation)
      // A failed operation becomes a receipt, and is journaled and sent like a success. A failing
      // prepare or save does throw, and then no receipt is queued.
      entry.receipt = await this.perform(operation, entry).catch(error => failureReceipt(entry, error))
      this.catalog.makeDue()
      await this.journal.save()
      return entry
    } finally {
      this.isExecuting = false
    }
  }

  private async perform(operation: RemoteWorkspaceOperation, entry: JournalEntry): Promise<OperationReceipt> {
    const { workspace, scope } = this.dependencies
    const { kind, directory_ref, directory_path, plan_reconcile_only } = operation
    // Comes before the kind is looked at, so such an operation never reaches the workspace or the
    // folder browser.
    if (plan_reconcile_only === true) return { status: 'rejected', result: { code: 'PLAN_CANCELLED_BEFORE_DISPATCH' } }
    if (kind === 'directory.list') {
      return { status: 'applied', result: await this.browser.list(directory_ref, directory_path) }
    }
    // Saves the chosen folder in the journal while the operation is still unfinished, so that the
    // choice outlasts a restart.
    const noteChoice = (folder: string | undefined) => {
      entry.directory = folder
      return this.journal.save()
    }
    const folder =
      kind === 'project.create' ? await prepareProjectFolder(this.browser, operation, noteChoice) : undefined
    return { status: 'applied', result: await workspace.operation(operation, scope, this.isLive, folder) }
  }

  private async answer(read: ClaimedRead): Promise<void> {
    const { workspace, scope, request } = this.dependencies
    this.check()
    const snapshot = await answerRead({ workspace, scope, isLive: this.isLive }, read)
    // The bridge may have been closed while the snapshot was made, and then it must not be sent.
    this.check()
    if (snapshot) await request('/host/workspace/content', { read_id: read.read_id, snapshot })
  }
}
