/*
 * Drives one share dialog from its opening to its records. A load reads the account's revision,
 * then the source, the capabilities, the recipients and the earlier jobs, and puts them into the
 * state in one step, so the picker is drawn with all of them. When records are shown, the load
 * needs just the revision and the jobs. The revision read first goes along with the requests that
 * follow it.
 */
import {
  orderedCandidates,
  type ShareDraft,
  type ShareJobSummary,
  type ShareSource,
} from '../../../common/sharing/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import {
  askDesktop,
  askDesktopOrThrow,
  DesktopRequestClient,
  LatestRun,
  onWindowEvent,
  raiseWindowEvent,
  type ShareSubject,
  Store,
} from '../../base/index.ts'
import { CollaborationApi } from '../../collaboration/index.ts'
import type { ShareOffer } from '../picker/picker-state.ts'
import { loadShareRecipients, type NamedRecipient, type ReadRecipientPage } from '../picker/recipients.ts'
import { readJobs, readRevision } from '../share-requests.ts'
import { shareOfferOf } from './share-offer.ts'

export type RecordAction = 'reconcile' | 'enqueue-resume' | 'cancel'

interface ShareDialogState {
  /**
   * Undefined until a load succeeds; until then record actions return without a request.
   */
  revision?: number
  prepared?: { source: ShareSource; offer: ShareOffer }
  recipients: NamedRecipient[]
  jobs: ShareJobSummary[]
  showsRecords: boolean
  /** An action on a record runs. */
  busy: boolean
  error: string
}

/** Gathers what the picker needs, hands its draft to the outbox, and keeps the records of earlier shares. */
export class ShareDialogStore extends Store<ShareDialogState> {
  private readonly loads = new LatestRun(this.signal)

  constructor(
    private readonly subject: ShareSubject,
    private readonly onClose: () => void,
  ) {
    super({ recipients: [], jobs: [], showsRecords: subject.history ?? false, busy: false, error: '' })
  }

  protected override onStart(): void {
    this.endWithView(
      onWindowEvent('vrd:account-changed', () => {
        // Abort listeners run at once, so the reading of a folder is called off before the dialog
        // is closed.
        this.loads.abort()
        this.onClose()
      }),
    )
    void this.load()
  }

  async load(): Promise<void> {
    this.set({ error: '', prepared: undefined })
    try {
      await this.loads.run(
        signal => this.gather(signal),
        gathered => this.set(gathered),
      )
    } catch (failure) {
      this.set({ error: failureText(failure, '分享暂不可用。') })
    }
  }

  readonly enqueue = async (draft: ShareDraft): Promise<{ id: string }> => {
    // The draft carries, as text, the revision it was made under, and that one is sent. A failure
    // isn't caught here but rejects to the picker.
    const revision = Number(draft.accountRevision)
    const { job } = await askDesktopOrThrow(() => window.desktop.share({ kind: 'enqueue', draft, revision }))
    if (!job) throw new Error('发送任务未保存。')
    raiseWindowEvent('vrd:share-outbox-changed')
    return { id: job.id }
  }

  /**
   * The change itself does nothing, so what remains is the fresh listing after it. While another
   * action runs, the view still switches but that listing is skipped.
   */
  readonly showRecords = (): Promise<void> => {
    this.set({ showsRecords: true })
    return this.changeRecords(async () => {})
  }

  act(kind: RecordAction, id: string): Promise<void> {
    return this.changeRecords(revision => askDesktopOrThrow(() => window.desktop.share({ kind, id, revision })))
  }

  /**
   * Runs one change at a time: `busy` is set before the first await, so a second call finds it and
   * returns. The jobs are read again after the change has succeeded; if either step fails, the old
   * list stays beside the error.
   */
  private async changeRecords(change: (revision: number) => Promise<unknown>): Promise<void> {
    const { busy, revision } = this.state
    if (busy || revision === undefined) return
    this.set({ busy: true, error: '' })
    try {
      await change(revision)
      this.set({ jobs: await readJobs(revision), busy: false })
    } catch (failure) {
      this.set({ error: failureText(failure, '分享操作未确认。'), busy: false })
    }
  }

  private async gather(signal: AbortSignal): Promise<Partial<ShareDialogState>> {
    const revision = await readRevision('请先登录后分享。')
    // Reading the revision takes no signal, so an abort during it is noticed here, before a source
    // is asked for.
    signal.throwIfAborted()
    // Recipients are left out, so those of an earlier full load stay in the state and the records
    // can still show their names.
    if (this.state.showsRecords) return { revision, jobs: await readJobs(revision) }
    const { source } = await askDesktopOrThrow(() => askForSource(this.subject, revision, signal))
    // Refused here, a source that breaks its rules is a sentence with a retry; in the picker it would be a crash.
    orderedCandidates(source)
    const bootstrap = await CollaborationApi.bootstrap({ signal, revision })
    const offer = shareOfferOf(this.subject, source, bootstrap.sharing_capabilities)
    const recipients = await loadShareRecipients(
      bootstrap.groups_enabled === true,
      pageReader(revision, signal),
      signal,
    )
    return { revision, prepared: { source, offer }, recipients, jobs: await readJobs(revision) }
  }
}

/**
 * The first kind present wins: library objects, direct messages, then files, and otherwise the
 * session. Just the file reading gets a request id, which its cancellation has to name.
 */
function askForSource(subject: ShareSubject, revision: number, signal: AbortSignal) {
  const { library, direct, files, sessionId = '', answer, cloudComputerId } = subject
  const { desktop } = window
  if (library) return desktop.share({ kind: 'library-source', objects: library, revision })
  if (direct) {
    return desktop.share({ kind: 'direct-source', threadId: direct.threadId, messageIds: direct.messageIds, revision })
  }
  if (!files) return desktop.share({ kind: 'source', sessionId, answer, cloudComputerId, revision })
  const requestId = newId()
  // Reading a large folder would otherwise go on, and hold up the next dialog.
  signal.addEventListener('abort', () =>
    askDesktop(() => desktop.share({ kind: 'cancel-preparation', id: requestId, revision })),
  )
  return desktop.share({ kind: 'file-source', target: files, requestId, revision })
}

function pageReader(revision: number, signal: AbortSignal): ReadRecipientPage {
  return (kind, cursor) =>
    DesktopRequestClient.get(`/v1/collaboration/${kind === 'friend' ? 'friends' : 'research-groups'}`, {
      params: { page_size: 100, cursor },
      timeout: 20_000,
      revision,
      signal,
    })
}
