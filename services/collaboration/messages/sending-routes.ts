/*
 * Takes new messages as text, files or composed parts. `sendingRoute` holds the path they share:
 * find the sender, check the quoted message, build the content, send it, then let the support
 * contact answer. The routes add just their address, what they expect and a `messageFrom` that
 * turns the body into content. The upload of a composition file stands apart: it stores the file
 * and returns its id, but sends no message.
 */
import * as v from 'valibot'
import type { Caller, Expectation } from '../../http/call.ts'
import { json } from '../../http/reply.ts'
import { kib, mib } from '../../http/request.ts'
import { creatingRoute, type Route, writingRoute } from '../../http/route.ts'
import { textUpTo } from '../../http/schemas.ts'
import {
  anyMessageId,
  conversationParams,
  directParams,
  directPath,
  featuresPath,
  groupParams,
  groupPath,
} from '../addresses.ts'
import type { Member } from '../conversations/conversations.ts'
import { keyed, type MessengerRouteDependencies, signedIn, untraced } from '../route-dependencies.ts'
import { composedMessage, resolvePart } from './composition.ts'
import { messageJson } from './message-json.ts'
import type { NewMessage } from './messages.ts'
import { mentionedIdsOf, mentions, writtenText } from './written-text.ts'

/**
 * A request's limit counts the whole form, with its boundaries, part headers and other fields,
 * while the file's limit counts its bytes alone. Without this allowance a file of exactly the
 * largest size would be refused.
 */
const formOverheadBytes = 8 * kib
const largestFileBytes = 128 * mib
const largestPartBytes = 20 * mib

/**
 * An empty file is refused, as is one over the limit; the type is taken as any string.
 */
const fileUpTo = (limitBytes: number) =>
  v.object({
    name: textUpTo(255),
    type: v.string(),
    bytes: v.pipe(v.instance(Uint8Array), v.minLength(1), v.maxLength(limitBytes)),
  })

/**
 * Spread into the schemas below, so that a quote is named alike in text and file messages. It may
 * be left out, in which case nothing is quoted.
 */
const quote = { reply_to_message_id: v.optional(anyMessageId) }
const directText = v.strictObject({ body: writtenText, ...quote })
/**
 * Adds to the direct text the fields a group message must carry. `object_refs` has to be there but
 * empty: the tuple has no places, so a single element is refused.
 */
const groupText = v.strictObject({
  ...directText.entries,
  message_type: v.literal('text'),
  object_refs: v.strictTuple([]),
  mentioned_principal_ids: mentions,
})
const groupFile = v.strictObject({ file: fileUpTo(largestFileBytes), ...quote })
const directFile = v.strictObject({ ...groupFile.entries, allow_forward: v.optional(v.literal('true')) })
const partFile = v.strictObject({ file: fileUpTo(largestPartBytes) })

export function sendingRoutes(dependencies: MessengerRouteDependencies): Route[] {
  const { accounts, attachments, conversations } = dependencies
  const direct = { ...signedIn(dependencies), ...keyed, params: directParams }
  const group = { ...signedIn(dependencies, 'groups_enabled'), ...keyed, params: groupParams }
  // Used for both the upload of parts and the composed message, so the two need the same
  // capability.
  const composed = { ...signedIn(dependencies, 'composed_messages'), ...keyed, params: conversationParams }
  const limitBytes = largestFileBytes + formOverheadBytes
  const partUpload = { ...composed, form: partFile, limitBytes: largestPartBytes + formOverheadBytes }
  // Stores the file while the message is being built, which `sendingRoute` does after its checks.
  // It is typed by the group's form, and the direct form fits too because it has the same fields
  // and one more.
  const loneFile = (sender: Member, body: v.InferOutput<typeof groupFile>) => ({
    file: attachments.store(sender, body.file),
  })
  return [
    sendingRoute(dependencies, `${directPath}/messages`, { ...direct, body: directText }, (_, { body }) => ({
      text: body,
    })),

    sendingRoute(dependencies, `${groupPath}/messages`, { ...group, ...untraced, body: groupText }, (_, body) => ({
      text: body.body,
      mentionedIds: mentionedIdsOf(accounts, body.mentioned_principal_ids),
    })),

    sendingRoute(dependencies, `${directPath}/files`, { ...direct, form: directFile, limitBytes }, loneFile),

    sendingRoute(dependencies, `${groupPath}/files`, { ...group, form: groupFile, limitBytes }, loneFile),

    writingRoute(`POST ${featuresPath}/composition-files`, partUpload, ({ caller, params, body }) =>
      json({ binding_id: attachments.store(conversations.requireMember(params.id, caller.accountId), body.file).id }),
    ),

    sendingRoute(
      dependencies,
      `${featuresPath}/composed-messages`,
      { ...composed, body: composedMessage },
      (sender, body) => ({
        parts: body.parts.map(part => resolvePart(dependencies, sender, part)),
        mentionedIds: mentionedIdsOf(accounts, body.mentioned_principal_ids),
      }),
    ),
  ]
}

/** Answers with the message as it is now. The answer to a form has it under `message`. */
function sendingRoute<Params extends { id: string }, Body extends { reply_to_message_id?: string | null }>(
  dependencies: MessengerRouteDependencies,
  path: `/${string}`,
  expected: Expectation<Caller, Params, unknown, Body>,
  messageFrom: (sender: Member, body: Body) => NewMessage,
): Route {
  const { conversations, messages, supportContact } = dependencies
  // The work is split in two: `create` returns just the new id, and `show` makes the answer from
  // that id without anything else from `create`.
  return creatingRoute(`POST ${path}`, expected, {
    create({ caller, params, body }) {
      // This and the reading of the quote come before `messageFrom`, which may store a file. A
      // sender or quote that is refused thus leaves no stored file behind.
      const sender = conversations.requireMember(params.id, caller.accountId)
      // A quote of what has been recalled meanwhile is taken: refusing it would strand the sender's draft.
      const replyTo = body.reply_to_message_id ? messages.read(sender, body.reply_to_message_id).id : undefined
      // `replyTo` is spread last, so it wins over one that `messageFrom` might give. It is
      // undefined when the quote is missing or null.
      const id = messages.send(sender, { ...messageFrom(sender, body), replyTo })
      // Comes after the send, so the sender's message is already there when the contact answers.
      supportContact.answer(sender)
      return id
    },
    show({ caller, params }, id) {
      // Looked up again, as `show` has no sender from `create`; the message is read as that
      // member.
      const sender = conversations.requireMember(params.id, caller.accountId)
      const message = messageJson(dependencies, messages.read(sender, id))
      return json(expected.form ? { message } : message)
    },
  })
}
