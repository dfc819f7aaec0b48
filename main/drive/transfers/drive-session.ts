/*
 * Sends the requests of one piece of drive work and ties them to the account it began under.
 * openDriveSession waits for a signed-in session, and the constructor then takes the account key
 * and revision once, for good. A fence over both, together with the abort signal, is checked
 * before a request goes out and again when it has settled. What comes back is an unchecked record
 * of fields, so callers test each field they use.
 */
import { standardError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { unlessAborted } from '../../../lib/waiting/unless-aborted.ts'
import type { AccountClient, AccountServices } from '../../account/index.ts'
import { readDriveReply } from '../drive-reply.ts'
import type { ObjectStorage } from '../storage/object-storage.ts'
import { type StorageUrl, storageUrl } from '../storage/storage-url.ts'

export interface DriveSessionDependencies {
  account: Pick<AccountClient, 'requireSession' | 'state' | 'accountKey' | 'findAccountKey'>
  requests: AccountServices['businessRequests']
  storage: Pick<ObjectStorage, 'upload' | 'download'>
}

export interface SessionTexts {
  accountChanged: string
  invalidAddress: string
  /** For a refusal that came without a message. */
  refusal(code: string): string
}

/** The fields of the service's answer. Whoever reads one checks it. */
export type Answer = Record<string, unknown>

const taskTexts: SessionTexts = {
  accountChanged: '账户已变更，传输已暂停。',
  invalidAddress: '无效云盘地址。',
  refusal: () => '云盘操作未完成，请检查状态后重试。',
}

const mainProcessOwner = 0

export async function openDriveSession(
  dependencies: DriveSessionDependencies,
  signal: AbortSignal,
): Promise<DriveSession> {
  await unlessAborted(dependencies.account.requireSession({ allowCached: true }), signal)
  return new DriveSession(dependencies, signal, taskTexts)
}

/** The way to the drive for one piece of work. It ends with its signal, and with the account that it began under. */
export class DriveSession {
  readonly accountKey: string
  readonly storage: DriveSessionDependencies['storage']
  private readonly requests: DriveSessionDependencies['requests']
  private readonly revision: number
  private readonly fence: Fence

  constructor(
    { account, requests, storage }: DriveSessionDependencies,
    readonly signal: AbortSignal,
    private readonly texts: SessionTexts,
  ) {
    this.accountKey = account.accountKey()
    this.storage = storage
    this.requests = requests
    // Taken once and sent with each request and each cancellation, so both name the revision that
    // the work began under.
    this.revision = account.state().revision
    // A function, so that the account can be read afresh at each look instead of being frozen
    // here.
    const marks = () => [account.findAccountKey(), account.state().revision]
    this.fence = new Fence(marks, 'SESSION_CHANGED', texts.accountChanged)
  }

  /** Whether its account is still the one that is signed in. */
  get holds(): boolean {
    return this.fence.holds
  }

  /**
   * An arrow property, so that it can be handed over bare as a callback, as the hashing of a
   * source does. The fence comes first: when the account has changed and the signal is aborted
   * too, the change is what gets reported.
   */
  readonly check = (): void => {
    this.fence.check()
    this.signal.throwIfAborted()
  }

  /** For work on a record that belongs to one account. */
  requireAccount(accountKey: string): this {
    if (accountKey !== this.accountKey) throw standardError('SESSION_CHANGED')
    return this
  }

  get(path: string): Promise<Answer> {
    return this.send('GET', path)
  }

  post(path: string, body?: unknown): Promise<Answer> {
    return this.send('POST', path, body)
  }

  target(address: unknown): StorageUrl {
    return storageUrl(address, this.texts.invalidAddress)
  }

  private async send(method: 'GET' | 'POST', path: string, body?: unknown): Promise<Answer> {
    const { requests, revision, signal } = this
    this.check()
    const requestId = newId()
    // The id is made here and not by the callee, because an abort has to name the request that is
    // still under way.
    const cancel = () => requests.manager.cancel(requestId, mainProcessOwner, revision)
    // A signal that is already aborted fires no event, so the check above must come before this.
    // Without the removal below, a long piece of work would gather one listener for each request.
    signal.addEventListener('abort', cancel, { once: true })
    try {
      const reply = await requests.businessRequest({ method, path, body, revision, requestId })
      return fieldsOf(readDriveReply(reply, this.texts.refusal))
    } finally {
      signal.removeEventListener('abort', cancel)
      // Throwing from `finally` replaces the outcome: a reply or a failure that arrives after a
      // pause or a change of account gives way to that reason.
      this.check()
    }
  }
}
