/*
 * Turns the feedback part of the bootstrap into a friend to write to, or into an error whose text
 * can be shown to the user. The version is checked first, then the statuses, and whatever matches
 * none of them ends as an invalid response. Each error carries a code, which selects the text, and
 * a flag that tells the caller whether to offer a retry.
 */
import * as v from 'valibot'
import {
  type CollaborationBootstrap,
  directConversationSchema,
  friendSchema,
} from '../../../common/collaboration/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { isConversationWith } from './conversation-identity.ts'

export const feedbackFallbackText = '暂时无法打开反馈会话，请重试。'

const texts = new Map([
  ['FEEDBACK_NOT_CONFIGURED', '反馈入口暂未配置完成，请联系支持。'],
  ['FEEDBACK_ACCOUNT_INELIGIBLE', '当前账号暂不支持此反馈入口。'],
  ['FEEDBACK_RELATIONSHIP_UNAVAILABLE', '反馈联系人当前不可访问，请检查联系人关系。'],
  ['FEEDBACK_NOT_READY', '反馈联系人尚未就绪，请稍后重试。'],
  ['FEEDBACK_UPSTREAM_UNAVAILABLE', '反馈服务暂时不可用，请稍后重试。'],
  ['FEEDBACK_INVALID_RESPONSE', '反馈联系人信息校验失败，请联系支持。'],
  ['LOGIN_REQUIRED', '登录已失效，请重新登录。'],
])

export class FeedbackContactError extends Error {
  override readonly name = 'FeedbackContactError'

  constructor(
    readonly code: string,
    readonly retryable: boolean,
    readonly requestId?: unknown,
  ) {
    // A code without an entry gets the fallback text; `FEEDBACK_UNAVAILABLE` is one of these.
    super(texts.get(code) ?? feedbackFallbackText)
  }
}

const readySchema = v.object({
  status: v.literal('ready'),
  principal_id: v.pipe(v.string(), v.nonEmpty()),
  friend: friendSchema,
  conversation: v.nullish(directConversationSchema),
})

/** Whom the user reports a problem to. Nothing for a user who is that contact. */
export function resolveFeedbackContact({ feedback_contact, principal }: CollaborationBootstrap) {
  const contact = fieldsOf(feedback_contact)
  const { schema_version, status, reason_code, retryable, request_id, principal_id } = contact
  if (schema_version !== 'vrd.feedback-contact/v1') throw new FeedbackContactError('FEEDBACK_UNAVAILABLE', true)
  if (status === 'unavailable') {
    // Only an explicit `false` rules out a retry; a missing flag allows it.
    throw new FeedbackContactError(String(reason_code || 'FEEDBACK_UNAVAILABLE'), retryable !== false, request_id)
  }
  if (status === 'self' && principal_id === principal.id) return undefined
  // A ready contact that is the user themselves falls through to the invalid response.
  if (v.is(readySchema, contact) && principal_id !== principal.id) {
    const { friend, conversation } = contact
    // The contact, the friend and any conversation must all point to one person. No conversation
    // is fine, since the caller can open one.
    const isOnePerson =
      friend.principal_id === principal_id && (!conversation || isConversationWith(conversation, friend))
    if (isOnePerson && friend.friendship_id) return { friend, conversation }
  }
  throw new FeedbackContactError('FEEDBACK_INVALID_RESPONSE', false, request_id)
}
