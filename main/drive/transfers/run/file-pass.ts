/*
 * Takes a task's open files through hashing, tickets and sending, one page after another.
 * makeReady settles where a file goes, asks what became of an earlier attempt and hashes the
 * source; obtainTickets then asks for the small new files together, and `upload` sends what is
 * left. Each step runs inside `attempt`, so a failure stays with its own entry, while a pause or a
 * change of account ends the pass. Leases on cached sources last for one page and are finished
 * however the page ends.
 */
import { DesktopError, hasCode } from '../../../../common/errors/index.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { Cooldown } from '../../../../lib/pure/waiting/cooldown.ts'
import { forEachConcurrently } from '../../../../lib/pure/waiting/for-each-concurrently.ts'
import type { UploadSourceLease } from '../../cache/cloud-file-cache.ts'
import { isUuid, multipartKey, olderPartSize } from '../older-journals.ts'
import { type CloudTransferEntry, entrySourcePath, openPhases } from '../tasks/task-records.ts'
import { choosePartSize, multipartFromBytes } from '../upload/capabilities.ts'
import { EntryUpload, type ReadyFile, ticketFreshMs } from '../upload/entry-upload.ts'
import { isActive, preparedTicket, prepareItem, resumeInvalid, subjectOf } from '../upload/upload-protocol.ts'
import { checkUploadSource, hashUploadSource } from '../upload/upload-source.ts'
import { failEntry } from './entry-failure.ts'
import { completeEntry, reconcile } from './reconcile.ts'
import { parentOrWait, type RunContext } from './run-context.ts'

const pageSize = 24
const hashedAtOnce = 2
const sentAtOnce = 3

/** New files that go in one request get their tickets together. */
const isBatched = ({ entry }: ReadyFile) => !entry.partSize && !entry.versionNodeId

/** Sends a task's files a page at a time: all of a page are hashed, then given their tickets, then sent. */
export class FilePass {
  /** Once a file was refused for lack of space, no other is begun. */
  ranOutOfSpace = false
  private olderUploads: Record<string, unknown>[] = []
  /** On the page's sources that lie in the cache, by `seq`. */
  private readonly leases = new Map<number, UploadSourceLease>()

  constructor(private readonly context: RunContext) {}

  async run(): Promise<void> {
    const { task, journals, capabilities, session } = this.context
    const journal = await journals.parts.read()
    // Stops the run instead of going on without the journal, for then an older upload that could
    // be continued would be sent afresh.
    if (!Array.isArray(journal)) throw resumeInvalid('旧分片记录无法读取，已保留现有任务。')
    this.olderUploads = journal.map(fieldsOf)
    // A page must also fit into one prepare request: if the service takes 10 items, pages have 10
    // files, and if it takes 100, they have 24.
    const limit = Math.min(pageSize, capabilities.prepare_page_size)
    for await (const page of task.pages({ kind: 'file', phases: openPhases, limit })) {
      // In `finally`, so that a pause in the middle of a page gives its leases back too.
      await this.sendPage(page).finally(() => this.finishLeases())
      session.check()
    }
  }

  private async sendPage(page: CloudTransferEntry[]): Promise<void> {
    const ready: ReadyFile[] = []
    await forEachConcurrently(page, hashedAtOnce, async entry => {
      const file = await this.attempt(entry, () => this.makeReady(entry))
      if (file) ready.push(file)
    })
    await this.obtainTickets(ready.filter(isBatched))
    // A batched file without a ticket has already had its failure recorded. Files in parts and new
    // versions go on without one, as they weren't in the batch.
    const admitted = ready.filter(file => file.prepared || !isBatched(file))
    await forEachConcurrently(admitted, sentAtOnce, file => this.attempt(file.entry, () => this.upload(file)))
  }

  /** Returns nothing for a file that needn't or can't be sent now. */
  private async makeReady(queued: CloudTransferEntry): Promise<ReadyFile | undefined> {
    const { task, record, cache } = this.context
    const parentId = parentOrWait(this.context, queued)
    if (parentId === undefined) return undefined
    // A file that was attempted goes on even without space, since its bytes may already be in the
    // drive and need only be confirmed.
    if (this.ranOutOfSpace && !queued.attempted) {
      task.saveProgress(queued.seq, { phase: 'quota', message: '可用空间发生变化，请释放空间后继续。' })
      return undefined
    }
    const path = entrySourcePath(record.roots, queued)
    const lease = await cache.leaseUploadSource(path, `${task.id}:${queued.seq}`)
    if (lease) this.leases.set(queued.seq, lease)
    // Reconciling may complete the upload. For all others, hashing begins with this check.
    if (queued.attempted) await checkUploadSource(path, queued)
    // Comes before the hashing, which is wasted on a file that turns out to be complete. It can
    // also give the entry a new operation id, so the returned entry is used from here on.
    const entry = await reconcile(this.context, queued, parentId)
    if (entry.phase === 'completed') return undefined
    const file = await this.adoptOlderUpload({ path, parentId, ...(await this.hash(path, entry)) })
    return file.entry.phase === 'completed' ? undefined : file
  }

  private async hash(path: string, entry: CloudTransferEntry): Promise<Pick<ReadyFile, 'entry' | 'digests'>> {
    const { task, session, capabilities } = this.context
    // Called even when the entry already has a part size, because it throws for a file that is
    // beyond the limits.
    const chosen = choosePartSize(entry.size, capabilities)
    // A size from an earlier attempt is kept, as parts already sent were cut to it. Below the
    // threshold there is none, and the file goes in one request.
    const partSize = entry.partSize ?? (entry.size >= multipartFromBytes ? chosen : undefined)
    // Follows the part size: undefined without one, the stored protocol if there is one, otherwise
    // 2.
    const protocol = partSize && (entry.protocol ?? 2)
    const hashing = task.saveProgress(entry.seq, { phase: 'hashing', partSize, protocol, message: undefined })
    const digests = await hashUploadSource(path, hashing, session.check)
    return { digests, entry: task.saveProgress(entry.seq, { digest: digests.digest }) }
  }

  /**
   * Continues an upload that was begun outside any task, if the journal has one for the same
   * content and destination. An entry with an attempt of its own is left alone, since it already
   * has an operation to follow.
   */
  private async adoptOlderUpload(file: ReadyFile): Promise<ReadyFile> {
    const { entry, path, parentId, digests } = file
    if (entry.partSize !== olderPartSize || entry.attempted) return file
    const key = multipartKey({ ...entry, ...digests, path, parentId })
    // Looks through all records with this key, so one with a damaged id doesn't hide a usable one.
    const operationId = this.olderUploads.flatMap(older => (older.key === key ? [older.operationId] : [])).find(isUuid)
    if (!operationId) return file
    const { task } = this.context
    // `attempted` is what makes `reconcile` ask the service; without it the entry would come
    // straight back.
    const adopted = task.save(entry.seq, { operationId, protocol: 1, attempted: true })
    const reconciled = await reconcile(this.context, adopted, parentId)
    // `reconcile` clears the part size only when the old operation is void, so a size that is
    // still there means that the upload goes on or is complete.
    if (reconciled.partSize) return { ...file, entry: reconciled }
    // It had expired. The new upload goes in the parts that were just hashed.
    return { ...file, entry: task.saveProgress(entry.seq, { partSize: olderPartSize, protocol: 2 }) }
  }

  private async obtainTickets(files: ReadyFile[]): Promise<void> {
    const { task, session, clock } = this.context
    if (files.length === 0) return
    const seqs = files.map(({ entry }) => entry.seq)
    // Saved before the request. If the reply is lost, the next run asks about these operations
    // first.
    task.store.updateAll(task.id, seqs, { attempted: true })
    const items = files.map(({ entry, parentId }) => prepareItem(entry, parentId))
    // One request stands for the whole batch, so its failure is recorded on each file. The answer
    // is then undefined, and no file gets a ticket.
    const answer = await session.post('/v1/drive/transfers/prepare', { items }).catch(async error => {
      for (const { entry } of files) await this.fail(entry, error)
    })
    if (!answer) return
    // Shared by the batch, as its tickets came in one answer and age together.
    const freshness = new Cooldown(clock, ticketFreshMs)
    for (const file of files) {
      const { entry } = file
      // Each ticket is read on its own, so a bad one costs only its own file.
      file.prepared = await this.attempt(entry, async () => ({
        ticket: preparedTicket(answer, entry.operationId),
        freshness,
      }))
    }
  }

  private async upload(file: ReadyFile): Promise<void> {
    const { task, session, clock } = this.context
    const receipt = subjectOf(await new EntryUpload(file, { task, session, clock }).run(), file.entry)
    // The entry becomes complete only on a receipt that shows the file as active.
    if (!isActive(receipt)) throw new DesktopError('CLOUD_RECEIPT_INVALID', '完成回执尚未确认。')
    completeEntry(this.context, file.entry, receipt)
  }

  /** A failure is recorded on its entry, and the others go on. */
  private async attempt<Result>(entry: CloudTransferEntry, step: () => Promise<Result>): Promise<Result | undefined> {
    // Outside the `try`, so that a pause or a change of account isn't recorded as a failure of
    // this entry.
    this.context.session.check()
    try {
      return await step()
    } catch (error) {
      await this.fail(entry, error)
      return undefined
    }
  }

  private fail(entry: CloudTransferEntry, error: unknown): Promise<void> {
    if (hasCode(error, 'CLOUD_QUOTA_EXCEEDED')) this.ranOutOfSpace = true
    return failEntry(this.context, entry, error)
  }

  private async finishLeases(): Promise<void> {
    // Copied and cleared first, so the next page starts with an empty map and no lease is finished
    // twice.
    const leases = [...this.leases]
    this.leases.clear()
    // Asks the task for the phase as it is now; the entries of the page date from before the
    // upload.
    const isDone = (seq: number) => ['completed', 'skipped'].includes(this.context.task.entry(seq).phase)
    await Promise.all(leases.map(([seq, lease]) => lease.finish(isDone(seq))))
  }
}
