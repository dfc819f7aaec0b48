import type { BusinessReply, BusinessRequest } from '../../common/account/index.ts'
import { DesktopError, hasCode } from '../../common/errors/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import { fieldsOf } from '../../lib/pure/records.ts'
import { type AccountServices, isSuccessStatus } from '../account/index.ts'

export type ShareRequests = Pick<AccountServices['businessRequests'], 'sharingRequest' | 'businessRequest'>

/** The fields of a JSON answer, none of which has been checked. */
export type ServiceRecord = Record<string, unknown>

const root = '/v1/collaboration/'
const readTimeoutMs = 20_000

const refusalTexts: Record<number, string> = {
  403: '当前接收方或分享权限不可用。',
  404: '分享来源或接收方已不可用。',
  503: '分享服务暂不可用，请稍后继续。',
}

export const shareKey = (id: string) => `vrd-share-${id}`

/**
 * For a stored record. A failure without a code is a check's own, and its text is no sentence for the user. A change of
 * account is none for who reads it later: it's the same account, and mostly the application had only been quit.
 */
export const sentenceOf = (failure: unknown, fallback: string) =>
  failure instanceof DesktopError && !hasCode(failure, 'SESSION_CHANGED') ? failure.message : fallback

/** One request of the window: whose it is, whether it still counts, and its way to the collaboration service. */
export class ShareCall {
  constructor(
    private readonly requests: ShareRequests,
    readonly accountKey: string,
    readonly revision: number,
    /** Throws once the account has changed or the work was called off. */
    readonly check: () => void,
  ) {}

  /** Names this sign-in. What is kept in memory belongs to one. */
  get signIn(): string {
    return `${this.accountKey}:${this.revision}`
  }

  /** For work that the user can call off until it has stored or sent anything. */
  cancellable(isCancelled: () => boolean): ShareCall {
    return new ShareCall(this.requests, this.accountKey, this.revision, () => {
      this.check()
      if (isCancelled()) throw new DesktopError('SHARE_CANCELLED', '已取消分享准备。')
    })
  }

  /** Checks before and after. A failure that comes after a change belongs to the past as much as a result would. */
  async guard<T>(work: () => Promise<T>): Promise<T> {
    this.check()
    try {
      return await work()
    } finally {
      this.check()
    }
  }

  /** Whatever its status. */
  fetch(path: string): Promise<BusinessReply> {
    return this.send({ method: 'GET', path })
  }

  async get(path: string): Promise<ServiceRecord> {
    return recordOf(await this.send({ method: 'GET', path, timeoutMs: readTimeoutMs }))
  }

  async post(path: string, key: string, body: object = {}): Promise<ServiceRecord> {
    return recordOf(await this.send({ method: 'POST', path, key, body }))
  }

  async upload(path: string, key: string, binary: Uint8Array): Promise<ServiceRecord> {
    return recordOf(await this.send({ method: 'POST', path, key, binary }))
  }

  async bootstrap(): Promise<ServiceRecord> {
    return recordOf(await this.send({ method: 'GET', path: 'bootstrap', timeoutMs: readTimeoutMs }, 'businessRequest'))
  }

  private send(request: BusinessRequest, way: keyof ShareRequests = 'sharingRequest'): Promise<BusinessReply> {
    const { revision } = this
    return this.guard(() => this.requests[way]({ ...request, path: root + request.path, revision, requestId: newId() }))
  }
}

function recordOf({ status, contentType, bytes }: BusinessReply): ServiceRecord {
  if (!isSuccessStatus(status)) {
    throw new DesktopError(`SHARE_HTTP_${status}`, refusalTexts[status] ?? '分享请求未确认，请核对后继续。')
  }
  if (!contentType.includes('application/json')) throw new Error('Invalid response')
  return fieldsOf(JSON.parse(new TextDecoder().decode(bytes)))
}
