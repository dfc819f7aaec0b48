/*
 * Takes in the window's share requests, refuses those of an earlier account revision and passes
 * the others to a handler by their kind. Reading sources and sending have a queue each, while
 * listing, enqueuing and calling off a preparation are answered outside both. A handler gets a
 * `ShareCall` bound to the account as it was when the request came in, and that call is checked
 * again when its turn in the queue comes. Stored jobs run through `action` too, so they meet the
 * same revision check and the same send queue as a click of the user.
 */
import type { DeclaredAnswerOf } from '../../common/bridge/index.ts'
import { DesktopError } from '../../common/errors/index.ts'
import { Fence } from '../../common/fence.ts'
import { isShareId, type ShareAnswers } from '../../common/sharing/index.ts'
import type { Clock } from '../../lib/pure/clock.ts'
import { fieldsOf } from '../../lib/pure/records.ts'
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import type { AccountClient } from '../account/index.ts'
import { answerByKind, type KindHandlers } from '../core/index.ts'
import type { ProjectFiles } from '../files/index.ts'
import { revokeDelivery } from './delivery/revoke-delivery.ts'
import { Outbox } from './outbox/outbox.ts'
import { QueuedJobs } from './outbox/queued-jobs.ts'
import { RecordActions } from './outbox/record-actions.ts'
import { shareNotFound } from './outbox/share-record.ts'
import { CopyOutbox, invalidCopyTask } from './received/copy-outbox.ts'
import { type AskWhereToSave, SharedFileReader } from './received/shared-file-reader.ts'
import { ShareCall, type ShareRequests } from './share-call.ts'
import { AgentSources, type AgentSourcesDependencies } from './sources/agent/agent-sources.ts'
import { DirectForwardSources } from './sources/direct-forward-sources.ts'
import { LocalFilesSource } from './sources/files/local-files-source.ts'
import { LibraryShareSources } from './sources/library-share-sources.ts'
import type { ShareDrafts } from './stored-list.ts'

export interface ShareServiceDependencies extends AgentSourcesDependencies {
  account: Pick<AccountClient, 'accountKey' | 'findAccountKey' | 'state'>
  businessRequests: ShareRequests
  drafts: ShareDrafts
  projectFiles: Pick<ProjectFiles, 'sharingPath'>
  askWhereToSave: AskWhereToSave
  clock: Clock
}

type Request = Record<string, unknown>
type Work<T> = (request: Request, call: ShareCall) => Promise<T>

/**
 * Those still waiting in the source queue count as well as the one that is running.
 */
const maxPreparations = 8

/** Serves `vrd:share`. It decides what waits behind what, and hands the work on. See README.md. */
export class ShareService {
  /**
   * Two queues, so that reading a large folder doesn't hold up a send, nor a send the next choice
   * of a source.
   */
  private readonly sourceQueue = new SerialQueue()
  private readonly sendQueue = new SerialQueue()
  /**
   * By sign-in and request id. The object is shared with the check of the running call, so setting
   * its flag is enough to stop the work.
   */
  private readonly preparations = new Map<string, { isCancelled: boolean }>()
  private readonly jobs: QueuedJobs
  private readonly handlers: KindHandlers<ShareAnswers>

  constructor(private readonly dependencies: ShareServiceDependencies) {
    const { drafts, clock } = dependencies
    const sources = {
      agent: new AgentSources(dependencies),
      direct: new DirectForwardSources(clock),
      library: new LibraryShareSources(clock),
      files: new LocalFilesSource(dependencies.projectFiles, clock),
    }
    const outbox = new Outbox(drafts)
    // `run` finds the handlers through `this`, and they are assigned further down. It must
    // therefore not be called before the constructor has ended.
    const jobs = new QueuedJobs({ drafts, clock, outbox, agentSources: sources.agent, run: work => this.action(work) })
    // Gets the same `outbox` and `jobs` as above, so direct sends and queued ones work on the same
    // records.
    const records = new RecordActions({ clock, outbox, jobs, sources })
    const copies = new CopyOutbox(drafts, clock)
    const reader = new SharedFileReader(dependencies.askWhereToSave)
    this.jobs = jobs
    this.handlers = {
      source: this.inSourceQueue((request, call) => sources.agent.source(request, call)),
      'direct-source': this.inSourceQueue((request, call) => sources.direct.source(request, call)),
      'library-source': this.inSourceQueue(({ objects }, call) => sources.library.source(objects, call)),
      'file-source': request => this.prepare(request, ({ target }, call) => sources.files.source(target, call)),
      'cancel-preparation': ({ id }) => this.cancelPreparation(id),
      // Outside the queues, so that the dialog needn't wait for a send that is under way.
      enqueue: ({ draft }) => jobs.enqueue(draft, this.entryCall()),
      'enqueue-resume': ({ id }) => jobs.resume(id, this.entryCall()),
      jobs: () => jobs.list(this.entryCall()),
      send: this.inSendQueue(({ draft }, call) => records.send(draft, call)),
      resume: this.inSendQueue(({ id }, call) => records.resume(id, call)),
      reconcile: this.inSendQueue(({ id }, call) => records.reconcile(id, call)),
      cancel: request => {
        // At once, so that the send that is ahead in the queue stops at its next step.
        records.flagCancelled(request.id, this.runCall())
        // The cancelling itself still takes its turn, behind whatever was queued before it.
        return this.inSendQueue(({ id }, call) => records.cancel(id, call))(request)
      },
      'revoke-delivery': this.inSendQueue(({ deliveryId }, call) => revokeDelivery(deliveryId, call)),
      'preview-file': this.inSendQueue((request, call) => reader.preview(request, call)),
      'download-file': this.inSendQueue((request, call) => reader.download(request, call)),
      'copy-jobs': this.inSendQueue((_, call) => copies.list(call)),
      'copy-start': this.inSendQueue((request, call) => copies.start(request, call)),
      'copy-resume': this.inSendQueue(({ id }, call) => copies.step('resume', id, call)),
      'copy-cancel': this.inSendQueue(({ id }, call) => copies.step('cancel', id, call)),
      'copy-status': this.inSendQueue(({ id }, call) => copies.step('status', id, call)),
    }
  }

  /**
   * The revision is compared strictly, so a request without one is refused as well. The prefix of
   * the kind picks the failure that goes along: `copy-start` gets `invalidCopyTask`, `send` and a
   * missing kind get `shareNotFound`.
   */
  async action(request: unknown): Promise<DeclaredAnswerOf<'vrd:share'>> {
    const { kind, revision } = fieldsOf(request)
    if (revision !== this.dependencies.account.state().revision) {
      throw new DesktopError('SESSION_CHANGED', '账户已变化，请重新打开分享。')
    }
    return answerByKind(request, this.handlers, String(kind).startsWith('copy-') ? invalidCopyTask : shareNotFound)
  }

  /**
   * Waits in the direction in which work flows. The jobs are awaited a second time because the
   * record actions in the send queue hold them too and may have given them more to do.
   */
  async flush(): Promise<void> {
    await this.sourceQueue.idle()
    await this.jobs.idle()
    await this.sendQueue.idle()
    await this.jobs.idle()
  }

  private inSendQueue<T>(work: Work<T>): (request: Request) => Promise<T> {
    // `runCall()` is evaluated now and not at its turn. A request made under revision 3 that is
    // reached under revision 4 therefore fails, where a call made later would run for the wrong
    // sign-in.
    return request => runIn(this.sendQueue, work, request, this.runCall())
  }

  private inSourceQueue<T>(work: Work<T>): (request: Request) => Promise<T> {
    return request => runIn(this.sourceQueue, work, request, this.runCall())
  }

  /** Reading a folder takes long, so a request with an id can be called off. */
  private async prepare<T>(request: Request, work: Work<T>): Promise<T> {
    // Without an id nothing could call it off, so it is neither registered nor counted.
    if (request.requestId === undefined) return this.inSourceQueue(work)(request)
    const call = this.runCall()
    // With the sign-in in the key, an id used again after a new sign-in neither collides with the
    // old preparation nor cancels it.
    const key = `${call.signIn}:${request.requestId}`
    // With eight registered the ninth is refused. There is no `await` between this test and the
    // `set` below, so two requests with one id can't both pass.
    if (!isShareId(request.requestId) || this.preparations.size >= maxPreparations || this.preparations.has(key)) {
      throw new DesktopError('SHARE_BUSY', '分享准备繁忙，请稍后重试。')
    }
    const preparation = { isCancelled: false }
    const cancellable = call.cancellable(() => preparation.isCancelled)
    this.preparations.set(key, preparation)
    // Frees the place after success, failure and cancelling alike. One that is cancelled while it
    // waits keeps its place until its turn, when the first check throws.
    return runIn(this.sourceQueue, work, request, cancellable).finally(() => this.preparations.delete(key))
  }

  /**
   * An unknown or finished id is no error, since the cancelling may cross with the end of the
   * work.
   */
  private cancelPreparation(id: unknown): Record<string, never> {
    const preparation = this.preparations.get(`${this.entryCall().signIn}:${id}`)
    if (preparation) preparation.isCancelled = true
    return {}
  }

  private entryCall(): ShareCall {
    return this.callRefusedWith('账户已变化。')
  }

  private runCall(): ShareCall {
    return this.callRefusedWith('账户已变化，剩余分享已暂停。')
  }

  /**
   * The fence watches the key and the revision together, so a new revision under the same key ends
   * the call too. The text is all that differs between the two callers; the code is
   * `SESSION_CHANGED` for both.
   */
  private callRefusedWith(changedText: string): ShareCall {
    const { account, businessRequests } = this.dependencies
    const fence = new Fence(() => [account.findAccountKey(), account.state().revision], 'SESSION_CHANGED', changedText)
    return new ShareCall(businessRequests, account.accountKey(), account.state().revision, () => fence.check())
  }
}

function runIn<T>(queue: SerialQueue, work: Work<T>, request: Request, call: ShareCall): Promise<T> {
  return queue.run(() => {
    // Needed although requests are guarded themselves: work may begin with local steps, and those
    // shouldn't start for an account that has changed during the wait.
    call.check()
    return work(request, call)
  })
}
