/*
 * Lets a background service send business requests that are bound to one revision of the account.
 * `json` checks the session, sends under the service's owner number, checks again and unpacks the
 * answer. `close` makes the object unusable for good and cancels what is still running.
 */
import type { BusinessRequest } from '../../../common/account/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { parseJsonBytes } from '../http/service-answer.ts'
import type { AccountClient } from '../session/account-client.ts'
import { sessionTexts } from '../session/session-texts.ts'
import type { BusinessRequests } from './business-requests.ts'

/** Windows own their requests under their ids, which are positive. */
export const backgroundOwners = { changeFeed: -31, collaborationNotifier: -32, billingClaimer: -33 }

export interface BackgroundRequestsDependencies {
  account: AccountClient
  businessRequests: BusinessRequests
}

export class UnexpectedStatusError extends Error {
  override readonly name = 'UnexpectedStatusError'

  /**
   * `retryAfterMs` is 0 when the reply names no delay, since the default also replaces an
   * undefined argument.
   */
  constructor(
    readonly status: number,
    readonly retryAfterMs = 0,
  ) {
    super(`HTTP_${status}`)
  }
}

/** The requests of one background service under one account revision. They end together. */
export class BackgroundRequests {
  /**
   * Holds just the ids still running, which `close` needs in order to cancel them.
   */
  private readonly inFlight = new Set<string>()
  private closed = false

  constructor(
    private readonly dependencies: BackgroundRequestsDependencies,
    private readonly owner: number,
    readonly revision: number,
  ) {}

  /**
   * Once false through `close`, it stays false, even if the revision still matches.
   */
  get isCurrent(): boolean {
    return !this.closed && this.dependencies.account.signedInRevision === this.revision
  }

  check(): void {
    if (!this.isCurrent) throw new DesktopError('SESSION_CHANGED', sessionTexts.changed)
  }

  /** The fields of the answer. Any status but 200, and a body that isn't JSON, is a failure. */
  async json(request: BusinessRequest): Promise<Record<string, unknown>> {
    this.check()
    const requestId = newId()
    this.inFlight.add(requestId)
    const reply = await this.dependencies.businessRequests
      .businessRequest({ ...request, revision: this.revision, requestId }, this.owner)
      .finally(() => this.inFlight.delete(requestId))
    // The account may have changed during the wait. The reply then belongs to the former session
    // and must not be used, whatever its status.
    this.check()
    if (reply.status !== 200) throw new UnexpectedStatusError(reply.status, reply.retryAfterMs)
    const value = parseJsonBytes(reply.bytes)
    if (value === undefined) throw new SyntaxError('The answer is not JSON')
    return fieldsOf(value)
  }

  close(): void {
    this.closed = true
    for (const requestId of this.inFlight) {
      // Owner and revision have to be those the request was sent with, or the manager ignores the
      // call.
      this.dependencies.businessRequests.manager.cancel(requestId, this.owner, this.revision)
    }
  }
}
