/*
 * Prepares files for native drags and hands out tickets for them. `prepare` checks the source,
 * makes or joins a preparation and issues a ticket; `start` turns a valid ticket into a drag and a
 * lease; `resolveDrop` recognises a leased project file that returns. Each waiting step runs
 * behind a fence made from the account, its revision and `generation`, so work begun before a
 * change of account cannot finish as if it belonged to the new one. Leases connect the tickets
 * with the folder area, which keeps a folder while a drag from it may still be read.
 */
import { basename, dirname } from 'node:path'
import type { DragTicket, ProjectDragSource } from '../../../common/drive/index.ts'
import { DesktopError, standardError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { AccountClient } from '../../account/index.ts'
import { fileIdentity } from '../../core/index.ts'
import type { ProjectFiles } from '../../files/index.ts'
import { AttachmentCopies, type AttachmentRequests, type DragIdentity } from './attachment-copies.ts'
import { unavailable } from './attachment-reference.ts'
import { DragArea } from './drag-area.ts'
import { type CheckedSource, isOfMessage, readDragSource } from './drag-source.ts'
import { DragTickets, dragBusy } from './drag-tickets.ts'
import { type PreparedDragFile, recheck } from './prepared-file.ts'

interface FileDragOutDependencies extends AttachmentRequests {
  root: string
  account: Pick<AccountClient, 'findAccountKey' | 'state' | 'requireLocalSession'>
  projectFiles: Pick<ProjectFiles, 'sharingPath'>
  clock: Clock
}

const mostPreparations = 2
const cleanupIntervalMs = 60_000
const changedMessage = '账户已变更，请重新准备文件。'

/** A native drag must start at once, so the window has a file prepared beforehand and keeps a ticket for it. */
export class FileDragOut {
  private readonly timers = new Timers()
  private readonly tickets: DragTickets
  private readonly area: DragArea
  private readonly attachments: AttachmentCopies
  /**
   * Holds the preparations still running, by identity and source. An entry leaves when its work
   * settles, whether it succeeded or failed.
   */
  private readonly preparations = new Map<string, { source: CheckedSource; result: Promise<PreparedDragFile> }>()
  /** The keys of preparations whose message was recalled while they ran. */
  private readonly recalledKeys = new Set<string>()
  /**
   * Counts resets, so that a reset invalidates earlier fences even when account and revision stay
   * the same.
   */
  private generation = 0
  private downloads = new AbortController()
  private closing: Promise<void> | undefined

  constructor(private readonly dependencies: FileDragOutDependencies) {
    this.tickets = new DragTickets(dependencies.clock)
    const isLeased = (folder: string) => this.tickets.leased().some(({ file }) => dirname(file.path) === folder)
    this.area = new DragArea({ ...dependencies, isLeased })
    this.attachments = new AttachmentCopies({
      ...dependencies,
      area: this.area,
      onMessageGone: id => this.forgetMessage(id),
    })
    this.timers.every(cleanupIntervalMs, () => void this.cleanupQuietly())
  }

  async prepare(request: unknown, pageId: number): Promise<DragTicket> {
    const source = readDragSource(fieldsOf(request).source)
    // Taken before the first wait, so that a change during any later wait is noticed.
    const identity = this.identity()
    const { fence } = identity
    const key = JSON.stringify([identity.key, source])
    await fence.after(this.dependencies.account.requireLocalSession({ allowCached: true }))
    this.requireNotRecalled(key)
    // Equal requests share one preparation, but each gets its own ticket. There is no wait between
    // this lookup and the entry that `begin` makes, so two requests cannot both begin the same
    // work.
    const running = this.preparations.get(key)?.result
    const file = await fence.after(running ?? this.begin(key, source, identity, fieldsOf(request).passive === true))
    await fence.after(recheck(file))
    // The message may have been recalled while the file was being prepared or rechecked.
    this.requireNotRecalled(key)
    return this.tickets.issue(file, fence, pageId)
  }

  async start(ticket: string, pageId: number, beginDrag: (path: string) => unknown): Promise<void> {
    const { file, fence } = this.tickets.readValid(ticket, pageId)
    await fence.after(recheck(file))
    // The lease must stand before the drag begins, or a cleanup could remove the folder while the
    // receiving program reads it. Taking it also checks the ticket again, which may have expired
    // or been released during the recheck.
    this.tickets.lease(ticket, pageId)
    await beginDrag(file.path)
    // Only attachments lie in the area's folders; a project file is dragged from where it is.
    if (file.source.kind === 'collaboration-file') await this.area.markUsed(dirname(file.path))
  }

  release(ticket: unknown, pageId: number): void {
    this.tickets.endValidity((record, id) => id === ticket && record.pageId === pageId)
  }

  /** The path within the project of a file that was dragged out of it and has come straight back. */
  async resolveDrop(path: unknown, projectId: string, pageId: number): Promise<string | null> {
    const { fence } = this.identity()
    // The newest first: the file may have been edited since an earlier drag whose lease still runs.
    for (const { file, ...record } of this.tickets.leased().toReversed()) {
      const { source } = file
      const isOwn = record.fence.holds && record.pageId === pageId && path === file.path
      if (!isOwn || source.kind !== 'project-file' || source.projectId !== projectId) continue
      await fence.after(recheck(file))
      return source.relativePath
    }
    return null
  }

  /**
   * Running preparations are marked first, since they have no ticket yet that could be ended.
   */
  invalidateMessage(messageId: string): void {
    for (const [key, { source }] of this.preparations) {
      if (isOfMessage(source, messageId)) this.recalledKeys.add(key)
    }
    this.forgetMessage(messageId)
  }

  /** Ends all that was begun for the account. Resolves when its files are gone, but for those still being dragged. */
  reset(): Promise<void> {
    // Everything up to the cleanup happens without a wait, so no other call sees a half-finished
    // reset. New work needs a new controller, because an aborted one stays aborted. Folders still
    // being filled are skipped by the cleanup and removed when their download fails.
    this.generation++
    this.downloads.abort()
    this.downloads = new AbortController()
    this.tickets.endValidity(() => true)
    this.attachments.forgetAll()
    this.recalledKeys.clear()
    this.area.retire()
    return this.cleanupQuietly()
  }

  cleanup(retireAll = false): Promise<void> {
    return this.area.cleanup(retireAll)
  }

  close(): Promise<void> {
    this.timers.close()
    const running = [...this.preparations.values()].map(({ result }) => result)
    // The running preparations are awaited because a cleanup passes over folders that are being
    // filled. The last cleanup then takes the rest, however recently used, except leased ones.
    // Further calls get the same promise.
    this.closing ??= Promise.allSettled([this.reset(), ...running]).then(() => this.cleanup(true))
    return this.closing
  }

  private identity(): DragIdentity {
    const { account } = this.dependencies
    const { revision } = account.state()
    const accountKey = account.findAccountKey()
    if (accountKey === undefined) throw standardError('LOGIN_REQUIRED')
    if (this.closing) throw new DesktopError('SESSION_CHANGED', changedMessage)
    // With account key `k`, revision 3 and generation 0 the joined key is `k,3,0`. After a reset
    // it is `k,3,1`, so a new request never joins a preparation from before.
    const marks = () => [account.findAccountKey(), account.state().revision, this.generation]
    const fence = new Fence(marks, 'SESSION_CHANGED', changedMessage)
    return { key: marks().join(), accountKey, revision, fence, signal: this.downloads.signal }
  }

  private begin(
    key: string,
    source: CheckedSource,
    identity: DragIdentity,
    passive: boolean,
  ): Promise<PreparedDragFile> {
    // Joining a running preparation does not count, since `prepare` looks for one before it comes
    // here.
    if (this.preparations.size >= mostPreparations) throw dragBusy()
    const work =
      source.kind === 'project-file'
        ? this.prepareProjectFile(source)
        : this.attachments.prepare(source, identity, passive)
    // The callback runs after the current code at the earliest, so the entry is set before it can
    // be deleted.
    const result = work.finally(() => this.preparations.delete(key))
    this.preparations.set(key, { source, result })
    return result
  }

  private async prepareProjectFile(source: ProjectDragSource): Promise<PreparedDragFile> {
    const { root, path } = await this.dependencies.projectFiles.sharingPath(source.projectId, source.relativePath)
    return { root, path, name: basename(path), stamp: await fileIdentity(path), source }
  }

  private requireNotRecalled(key: string): void {
    if (this.recalledKeys.has(key)) throw unavailable('原消息已失效。')
  }

  private forgetMessage(messageId: string): void {
    this.tickets.endValidity(({ file }) => isOfMessage(file.source, messageId))
    this.attachments.forgetMessage(messageId)
  }

  /** What it couldn't remove, the next one tries again. */
  private cleanupQuietly(): Promise<void> {
    return this.cleanup().catch(() => {})
  }
}
