/*
 * Tests answer feedback against simulated services: how an answer is identified, how reactions
 * guard against stale views, and how a report survives a lost reply. `aReader` builds the service
 * on a shared world and opens one answer, so that its key is ready for use. Its `restart` replaces
 * just the feedback service, which loses the opened answers but keeps the account and the remote
 * side.
 */
import { expect, test } from 'vitest'
import type { AnswerFeedbackAction, AnswerFeedbackAnswers } from '../../../common/sharing/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { utf8Size } from '../../../lib/pure/text/utf8-size.ts'
import { faults } from '../../../tests/support/services.ts'
import { failureOf } from '../../account/account.fixture.ts'
import { anItem, aSharer, aView, gel } from '../sharing.fixture.ts'
import { AnswerFeedbackService } from './answer-feedback-service.ts'
import { buildAnswerSource } from './answer-source.ts'

const answer = { turnId: 't1', itemIds: ['t1:2'] }

async function aReader() {
  const { services, world, account, businessRequests } = await aSharer()
  // Each launch begins with no opened answers, while the view and the account come from the same
  // world as before.
  const launch = () =>
    new AnswerFeedbackService({
      account,
      businessRequests: {
        answerFeedbackRequest: ({ revision: _, ...request }) => businessRequests.answerFeedbackRequest(request),
      },
      view: async () => world.view,
      readDeviceId: async () => 'device',
      version: '0.1.0',
    })
  let service = launch()
  const ask = <Action extends AnswerFeedbackAction>(action: Action) =>
    service.action({ ...action, revision: world.revision }) as Promise<unknown> as Promise<
      AnswerFeedbackAnswers[Action['kind']]
    >
  const open = async () => (await ask({ kind: 'source', sessionId: 's', ...answer })).source.key
  // Opened once up front, because reactions, states and reports are refused for a key that the
  // service doesn't hold.
  const sourceKey = await open()
  const report = {
    kind: 'submit',
    sourceKey,
    description: '图不对',
    category: 'inaccurate',
    includeSnapshot: false,
  } as const
  async function uploadPicture(): Promise<string> {
    const form = [
      { name: 'upload_id', value: newId() },
      { name: 'file', bytes: gel.bytes, filename: gel.name, type: gel.type },
    ]
    // Pictures go up by a general request and not through the feedback service, which is later
    // given just their ids.
    const reply = await businessRequests.businessRequest({
      method: 'POST',
      path: '/v1/answer-feedback/attachments',
      form,
    })
    return JSON.parse(Buffer.from(reply.bytes).toString()).id
  }
  function restart(): void {
    service = launch()
  }
  return { services, world, ask, open, sourceKey, report, uploadPicture, restart }
}

// Neither the session nor the ids differ between these sources, so a difference in key comes from
// the text.
test('an answer is known by its text, and its snapshot is cut between characters', () => {
  const sourceOf = (question: string, text: string) =>
    buildAnswerSource(
      aView([anItem('t1:1', 'userMessage', question), anItem('t1:2', 'agentMessage', text)]),
      's',
      answer,
      'd',
    )
  const { key, snapshot } = sourceOf('问'.repeat(30_000), '答')
  // Each character takes three bytes, so 30,000 make 90,000. The cut leaves 21,845 whole
  // characters, which is 65,535 bytes; one more byte would split the next.
  expect(utf8Size(snapshot.question)).toBe(65_535)
  expect(snapshot.question.at(-1)).toBe('问')
  expect(snapshot.truncated).toBe(true)
  // Another question leaves the key as it was, but one more mark in the answer changes it.
  expect(sourceOf('别的', '答').key).toBe(key)
  expect(sourceOf('问', '答。').key).not.toBe(key)
})

test('a dislike holds only against the revision that the user saw', async () => {
  const { ask, sourceKey } = await aReader()
  // The expected revision stays 0 for both calls. The dislike raises it to 1, so taking it back
  // with 0 is refused and the dislike stands.
  const react = (state: 'dislike' | 'none') =>
    ask({ kind: 'reaction', sourceKey, operationId: newId(), state, expectedRevision: 0 })
  await react('dislike')
  expect(await failureOf(react('none'))).toBe('REACTION_REVISION_CONFLICT 这条回答的评价已更新，请重试。')
  const { state } = await ask({ kind: 'state', sourceKey })
  expect(state).toEqual({ state: 'dislike', revision: 1, request_id: expect.stringMatching(/^req_/) })
})

test('a report whose answer is lost makes one ticket, also across a restart of both sides', async () => {
  const { services, ask, open, report, uploadPicture, restart } = await aReader()
  // One object, and so one operation id, is used for every attempt below.
  const submission = { ...report, operationId: newId(), attachmentIds: [await uploadPicture()] }
  const findReceipt = () => ask({ kind: 'operation', operationId: submission.operationId })
  expect(await failureOf(findReceipt)).toMatch(/^OPERATION_NOT_FOUND/)
  // The report is taken but its reply is lost, so the client sees a network failure although a
  // ticket exists.
  services.faults.next(/submissions/, faults.loseAnswer())
  expect(await failureOf(ask(submission))).toMatch(/^NETWORK_UNAVAILABLE/)
  await services.stop()
  await services.resume()
  restart()
  // The restarted service no longer knows the source key, so the answer has to be opened again
  // before the report can be repeated.
  expect(await failureOf(ask(submission))).toBe('ANSWER_UNAVAILABLE 请重新打开这条回答的操作栏。')
  await open()
  const { ticket_no = 'none' } = (await findReceipt()).receipt
  // The repeat gets the ticket that the lookup found, not a new one.
  expect((await ask(submission)).receipt).toEqual({ ticket_no })
  // The id is bound to what was first sent, so a changed description under it is a conflict.
  expect(await failureOf(ask({ ...submission, description: '改了' }))).toMatch(/^OPERATION_PAYLOAD_CONFLICT/)
  expect(services.office.answerFeedback.tickets.latest()).toMatchObject([{ ticket_no, snapshot: null }])
  // Looks at what was sent, not just at what the ticket kept: the report asked for no snapshot.
  expect(
    services
      .requests(/answer-feedback/)
      .map(({ body }) => body)
      .join(),
  ).not.toContain('画好了')
  expect(await (await services.request('GET /developers')).text()).toContain(ticket_no)
})

test('each way in which a report fails has its code', async () => {
  const { services, world, ask, report, uploadPicture } = await aReader()
  // A new operation id each time keeps one failure from being taken for a repeat of another.
  const submit = (attachmentIds: string[] = []) => failureOf(ask({ ...report, operationId: newId(), attachmentIds }))
  const pictureId = await uploadPicture()
  // Moves the clock 25 hours on, by which time the uploaded picture is no longer accepted.
  services.advanceClock(25 * 3_600_000)
  expect(await submit([pictureId])).toBe('ATTACHMENT_UNAVAILABLE 反馈图片已失效，请移除后重新添加。')
  // A good status with an unreadable body proves nothing about the report, so it counts as
  // unconfirmed and not as failed.
  services.faults.next(/submissions/, faults.answerWith(200, '<html>'))
  expect(await submit()).toBe('FEEDBACK_UNCONFIRMED 操作结果尚未确认，请重试确认。')
  services.office.switches.set('answer-feedback-off')
  expect(await submit()).toBe('ANSWER_FEEDBACK_DISABLED 当前服务尚未开放回答反馈。')
  // The call passes the first revision check before the revision goes up, so the refusal comes
  // from the check after a wait.
  const submitting = submit()
  world.revision++
  expect(await submitting).toBe('SESSION_CHANGED 账号已切换，请重新操作。')
})
