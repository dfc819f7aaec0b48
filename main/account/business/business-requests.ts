/*
 * Sends business requests to the service under the current session and keeps a record of how each
 * one ended. The public methods differ in the rule that turns a request into a path, then meet in
 * perform, which checks the session and may answer from the remembered empty avatars. What is left
 * goes to send, which opens no second way out: a reply of any accepted status is returned, and a
 * failure is thrown as a DesktopError. The avatar cache and the request manager are shared by all
 * callers and emptied when the account's generation changes.
 */
import type { BusinessReply, BusinessRequest } from '../../../common/account/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { allowBusinessRequest } from '../allow-list/allow-business-request.ts'
import { answerFeedbackPath } from '../allow-list/answer-feedback.ts'
import { sharingRequestPath } from '../allow-list/sharing.ts'
import { isSuccessStatus, parseJsonBytes, type ServiceAnswer } from '../http/service-answer.ts'
import type { AccountClient } from '../session/account-client.ts'
import { sessionTexts } from '../session/session-texts.ts'
import { BusinessRequestManager, type RequestHandle, type RequestOutcome } from './business-request-manager.ts'
import {
  isAvatarPath,
  isMessageSending,
  outcomeOf,
  replyLimit,
  serviceCallOf,
  serviceRequestIdOf,
} from './business-wire.ts'
import { EmptyAvatarCache } from './empty-avatar-cache.ts'

const mainProcessOwner = 0
const longestRetryAfterMs = 300_000

/** Sends what the allow-lists let through, and hands back the service's answer whatever its status. */
export class BusinessRequests {
  readonly manager = new BusinessRequestManager()
  private readonly emptyAvatars: EmptyAvatarCache

  constructor(
    private readonly account: AccountClient,
    private readonly clock: Clock,
  ) {
    this.emptyAvatars = new EmptyAvatarCache(clock)
    // Cached replies are keyed by path alone, without the account, so they must not outlive the
    // session that fetched them.
    account.events.on('generation-changed', () => {
      this.emptyAvatars.clear()
      this.manager.cancelAll()
    })
  }

  async businessRequest(request: BusinessRequest, owner = mainProcessOwner): Promise<BusinessReply> {
    // The path that comes back is the one sent and compared below; it may differ from
    // request.path.
    const path = allowBusinessRequest(request)
    // Taken before the wait, so that a rename from a late reply isn't applied to whoever is signed
    // in by then.
    const fence = this.account.fence()
    const reply = await this.perform(request, path, owner)
    if (path === '/api/auth/update-profile' && isSuccessStatus(reply.status) && fence.holds) {
      const { nickname } = fieldsOf(parseJsonBytes(reply.bytes))
      // A nickname that is missing or only white space leaves the present name alone.
      if (matches(nickname, /\S/)) this.account.rename(nickname)
    }
    return reply
  }

  async sharingRequest(request: BusinessRequest): Promise<BusinessReply> {
    return this.perform(request, sharingRequestPath(request), mainProcessOwner)
  }

  async answerFeedbackRequest(request: BusinessRequest): Promise<BusinessReply> {
    return this.perform(request, answerFeedbackPath(request), mainProcessOwner)
  }

  private async perform(request: BusinessRequest, path: string, owner: number): Promise<BusinessReply> {
    const { generation, signedInRevision } = this.account
    // A request without a revision goes out under the current session. One that names revision 3
    // while the generation is 4 is refused, even if nobody is signed in any more.
    if (request.revision !== undefined && request.revision !== generation) {
      throw new DesktopError('SESSION_CHANGED', sessionTexts.changedTryAgain)
    }
    if (signedInRevision === undefined) throw new DesktopError('LOGIN_REQUIRED', sessionTexts.loginRequired)
    const isRead = request.method === 'GET'
    // Cleared before the write is sent, so even a write that fails makes later reads ask the
    // service again.
    if (!isRead && isAvatarPath(path)) this.emptyAvatars.clear()
    const known = isRead ? this.emptyAvatars.get(path) : undefined
    // A remembered reply never reaches the manager, so no handle is left unfinished. It still
    // carries the requestId of the request that first fetched it.
    return known ?? this.send(request, path, this.manager.begin(request, owner, generation))
  }

  private async send(request: BusinessRequest, path: string, handle: RequestHandle): Promise<BusinessReply> {
    const fence = this.account.fence(sessionTexts.changedTryAgain)
    // Filled in as soon as the answer's head arrives, so that a failure while its body is read is
    // still recorded with status and service id.
    const heard: Omit<RequestOutcome, 'code'> = {}
    try {
      const call = serviceCallOf(request, path)
      const headers = { ...call.headers, ...handle.headers }
      const traced = { ...call, headers, signals: [handle.signal], check: handle.waitOn }
      const reply = await this.account.send(fence, path, traced, answer => {
        heard.status = answer.status
        heard.serviceRequestId = serviceRequestIdOf(answer)
        // A 401 ends the session instead of becoming a reply, and its body isn't read here.
        return answer.status === 401 ? this.account.endInvalidSession() : this.replyOf(answer, handle)
      })
      // Must come before the cache is written: a reply that outlived its session would otherwise
      // refill the cache that the change had just emptied.
      fence.check()
      const outcome = outcomeOf(reply, path)
      // An id found in a refusal's body replaces the one from the headers, so the reply and the
      // recorded outcome name the same id.
      reply.serviceRequestId = outcome.serviceRequestId
      if (request.method === 'GET' && outcome.code === 'AVATAR_NOT_SET') this.emptyAvatars.put(path, reply)
      handle.finish(outcome)
      return reply
    } catch (error) {
      // A DesktopError keeps its own code; whatever else was thrown is reported as a lost
      // connection, with the original as its cause.
      const failure = error instanceof DesktopError ? error : connectionLost(request, error)
      handle.finish({ ...heard, code: failure.code })
      throw failure
    }
  }

  private async replyOf(answer: ServiceAnswer, { requestId }: RequestHandle): Promise<BusinessReply> {
    return {
      status: answer.status,
      contentType: answer.contentType,
      bytes: await answer.bytes(replyLimit(answer)),
      requestId,
      etag: answer.header('etag'),
      retryAfterMs: answer.retryAfterMs(this.clock.now(), longestRetryAfterMs),
      serviceRequestId: serviceRequestIdOf(answer),
    }
  }
}

/** A write may have reached the service before the connection broke, so the user is asked to check first. */
function connectionLost({ method, path }: BusinessRequest, cause: unknown): DesktopError {
  const uncertain = isMessageSending(path)
    ? '发送结果尚未确认，请先核对记录，再重试同一条消息。'
    : '操作结果尚未确认，请先核对，再重试。'
  const message = method === 'GET' ? '连接暂时中断，请重试。' : uncertain
  return new DesktopError('NETWORK_UNAVAILABLE', message, undefined, { cause })
}
