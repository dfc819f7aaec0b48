/*
 * Checks what a window asks for, passes it on to BusinessRequests, and turns successful replies
 * into events for the main process. The request arrives untyped, so its outline is checked before
 * it is sent. Events go out before the window gets its reply, and a refused request causes none.
 */
import type { BusinessReply, BusinessRequest } from '../../../common/account/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { isForegroundPresence, type WindowPresence } from '../../../common/presence.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { checkOutline } from '../allow-list/allow-business-request.ts'
import { withoutQuery } from '../allow-list/path-patterns.ts'
import { isSuccessStatus } from '../http/service-answer.ts'
import type { AccountClient } from '../session/account-client.ts'
import type { BusinessRequests } from './business-requests.ts'

interface WindowRequestEvents {
  /** The service accepted a request and answered in JSON. Few replies matter to a listener, so none is parsed here. */
  accepted: [accountKey: string, request: BusinessRequest, reply: BusinessReply]
  'own-avatar-changed': []
  'message-recalled': [messageId: string]
}

const ownAvatarWrite = /^(?:\/api)?\/auth\/(?:upload-avatar|avatar-selection)$/
const recall = /\/messages\/((?:direct_)?message_[a-f0-9]{32})\/recall$/

/** The business requests that the window makes, and what the main process learns from them on the way. */
export class WindowRequests {
  readonly events = new Emitter<WindowRequestEvents>()

  constructor(
    private readonly account: AccountClient,
    private readonly requests: BusinessRequests,
    private readonly presence: () => WindowPresence,
  ) {}

  async send(request: unknown, pageId: number): Promise<BusinessReply> {
    // This runs before the outline check, so marksAsRead has to cope with a request of any shape.
    if (marksAsRead(request) && !isForegroundPresence(this.presence())) {
      throw new DesktopError('WINDOW_NOT_FOREGROUND', '消息将在打开会话后标记已读。')
    }
    // Read before the wait, so that the event names the account that asked.
    const accountKey = this.account.accountKey()
    checkOutline(request)
    const reply = await this.requests.businessRequest(request, pageId)
    if (isSuccessStatus(reply.status)) this.announce(accountKey, request, reply)
    return reply
  }

  private announce(accountKey: string, request: BusinessRequest, reply: BusinessReply): void {
    if (request.method === 'POST') {
      if (ownAvatarWrite.test(request.path)) this.events.emit('own-avatar-changed')
      // The pattern is anchored at the end, so a query would hide the recall. The captured group
      // is the message id without the rest of the path.
      const recalledId = recall.exec(withoutQuery(request.path))?.[1]
      if (recalledId) this.events.emit('message-recalled', recalledId)
    }
    if (reply.contentType.includes('json')) this.events.emit('accepted', accountKey, request, reply)
  }
}

function marksAsRead(request: unknown): boolean {
  const { method, path } = fieldsOf(request)
  // Only the last segment before the query counts: /x/read-cursor?a=1 matches, /x?y=/read-cursor
  // doesn't.
  return method === 'POST' && matches(path, /^[^?]*\/read-cursor(?:\?|$)/)
}
