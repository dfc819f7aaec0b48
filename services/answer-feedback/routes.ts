/*
 * Offers answer feedback over HTTP: whether it is on, reactions, tickets, receipts and pictures.
 * Each route requires a session, and records are looked up under the caller's account. Reaction
 * changes and submissions leave a receipt that the client can fetch by operation id. The off
 * switch stops new work, while receipts and accepted pictures stay readable.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import { content, json } from '../http/reply.ts'
import { kib, mib } from '../http/request.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { hexId, integerIn } from '../http/schemas.ts'
import { isoTime } from '../store/durations.ts'
import type { Switches } from '../switches.ts'
import type { AnswerFeedback } from './answer-feedback.ts'
import { answerRecord } from './answers.ts'
import { operationId, submission } from './tickets.ts'

interface FeedbackRouteDependencies extends AnswerFeedback {
  sessions: Sessions
  switches: Switches
}

const base = '/api/v1/answer-feedback'
const largestPictureBytes = 10 * mib
/**
 * The same code that `Pictures.upload` gives when an upload id comes back with other bytes.
 */
const repeats = { conflictCode: 'OPERATION_PAYLOAD_CONFLICT' }

const statesQuery = v.strictObject({ answers: v.pipe(v.array(answerRecord), v.minLength(1), v.maxLength(50)) })

const reactionChange = v.strictObject({
  operation_id: operationId,
  answer: answerRecord,
  state: v.picklist(['dislike', 'none']),
  expected_revision: integerIn(0),
})

const pictureForm = v.strictObject({
  upload_id: operationId,
  file: v.object({
    name: v.string(),
    type: v.picklist(['image/png', 'image/jpeg', 'image/webp']),
    bytes: v.pipe(v.instance(Uint8Array), v.minLength(1), v.maxLength(largestPictureBytes)),
  }),
})

export function answerFeedbackRoutes(dependencies: FeedbackRouteDependencies): Route[] {
  const { sessions, switches, reactions, pictures, tickets, receipts } = dependencies
  const signedIn = { caller: sessions.required, traced: true }
  const posting = { ...signedIn, limitBytes: 2 * mib }
  // The 8 KiB beyond the largest picture leave room for the rest of the form: its boundaries, part
  // headers and `upload_id`.
  const uploading = { ...signedIn, form: pictureForm, limitBytes: largestPictureBytes + 8 * kib }
  // Feedback is on as long as the switch is not set. It is read at each call, so a change takes
  // effect without building the routes again.
  const isOn = () => !switches.isSet('answer-feedback-off')

  // Asked inside the work, so that a repeat still gets the receipt of what was accepted before.
  function requireOn(): void {
    if (!isOn()) throw new HttpRefusal(403, 'ANSWER_FEEDBACK_DISABLED', '回答反馈尚未开放。')
  }

  return [
    route(`GET ${base}/capabilities`, signedIn, () => json({ enabled: isOn() })),

    route(`POST ${base}/states/query`, { ...posting, body: statesQuery }, ({ caller, body }) => {
      requireOn()
      // Items come back in the order of the request, and an answer without a reaction appears as
      // `none` at revision 0.
      return json({ items: body.answers.map(answer => reactions.of(caller.accountId, answer)) })
    }),

    writingRoute(
      `PUT ${base}/reaction`,
      { ...posting, body: reactionChange },
      ({ caller: { accountId }, body }) => {
        requireOn()
        // An outdated `expected_revision` throws here, before `keep`, so a refused change leaves
        // no receipt.
        const reaction = reactions.set(accountId, body.answer, body.state, body.expected_revision)
        return json(receipts.keep(accountId, body.operation_id, reaction))
      },
      repeats,
    ),

    writingRoute(
      `POST ${base}/submissions`,
      { ...posting, body: submission, invalidCode: 'INVALID_INPUT' },
      ({ caller: { accountId }, body }) => {
        requireOn()
        // The ticket is opened first, as an argument of `keep`, because the receipt holds its
        // number.
        return json(receipts.keep(accountId, body.operation_id, { ticket_no: tickets.open(accountId, body) }))
      },
      repeats,
    ),

    route(`GET ${base}/operations/:id`, { ...signedIn, params: v.object({ id: operationId }) }, ({ caller, params }) =>
      json(receipts.read(caller.accountId, params.id)),
    ),

    route(`POST ${base}/attachments`, uploading, ({ caller, body }) => {
      requireOn()
      // A repeat is recognised by its upload id inside `upload`, and no receipt is kept for it.
      const { id, expiresAt } = pictures.upload(caller.accountId, body.upload_id, body.file)
      return json({ id, expires_at: isoTime(expiresAt) })
    }),

    route(
      `GET ${base}/attachments/:id/content`,
      { ...signedIn, params: v.object({ id: hexId }) },
      ({ caller, params }) => {
        const { type, bytes } = pictures.read(caller.accountId, params.id)
        // The type is the one declared with the upload; `nosniff` makes browsers keep to it.
        return content(type, bytes, { 'x-content-type-options': 'nosniff' })
      },
    ),
  ]
}
