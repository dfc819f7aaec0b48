/*
 * Lets a member page through the comments under a message and add one to them. A request names
 * only the message, so both routes first get the caller's membership from messages.requireReader
 * and then the message from messages.readStanding, which refuses a recalled one. Only with that
 * message in hand do they turn to the comments, whose rows commentJson translates into the fields
 * clients see.
 */
import * as v from 'valibot'
import { json } from '../../http/reply.ts'
import { creatingRoute, type Route, route } from '../../http/route.ts'
import { isoTime } from '../../store/durations.ts'
import { base, idOf } from '../addresses.ts'
import { mapPage, Pager, pageQuery } from '../paging.ts'
import { keyed, type MessengerRouteDependencies, signedIn, untraced } from '../route-dependencies.ts'
import type { Comment } from './comments.ts'
import { mentionedIdsOf, mentions, writtenText } from './written-text.ts'

const path = `${base}/research-messages/:id/comments`

/**
 * The parent has to be present in the body, with null for a comment that answers no other. Unknown
 * keys are refused.
 */
const newComment = v.strictObject({
  body: writtenText,
  parent_comment_id: v.nullable(idOf('comment')),
  mentioned_principal_ids: mentions,
})

export function commentRoutes(dependencies: MessengerRouteDependencies): Route[] {
  const { accounts, messages, comments } = dependencies
  const underMessage = {
    ...signedIn(dependencies, 'groups_enabled'),
    ...untraced,
    params: v.object({ id: idOf('message') }),
  }
  const posting = { ...underMessage, ...keyed, body: newComment }
  // The membership comes first because readStanding searches only within that member's
  // conversation.
  const discussed = (id: string, accountId: number) => messages.readStanding(messages.requireReader(id, accountId), id)
  return [
    route(`GET ${path}`, { ...underMessage, query: v.strictObject(pageQuery) }, ({ caller, params, query }) => {
      const page = comments.page(discussed(params.id, caller.accountId), new Pager(`comments ${params.id}`, query))
      return json({
        schema_version: 'virelo.collaboration-research-comment-page/v1',
        ...mapPage(page, comment => commentJson(dependencies, comment)),
      })
    }),

    creatingRoute(`POST ${path}`, posting, {
      // Keeps the membership instead of calling `discussed`, because post needs it for the
      // author's account and for the conversation to tell.
      create({ caller, params, body }) {
        const author = messages.requireReader(params.id, caller.accountId)
        return comments.post(author, messages.readStanding(author, params.id), {
          text: body.body,
          parentId: body.parent_comment_id,
          mentionedIds: mentionedIdsOf(accounts, body.mentioned_principal_ids),
        })
      },
      // Starts from the id alone and checks membership and recall again, so a message recalled in
      // the meantime gives a refusal here.
      show: ({ caller, params }, id) =>
        json(commentJson(dependencies, comments.read(discussed(params.id, caller.accountId), id))),
    }),
  ]
}

function commentJson({ accounts }: MessengerRouteDependencies, comment: Comment) {
  return {
    comment_id: comment.id,
    message_id: comment.messageId,
    author_principal_id: accounts.read(comment.authorId).principalId,
    parent_comment_id: comment.parentId,
    body: comment.text,
    created_at: isoTime(comment.createdAt),
  }
}
