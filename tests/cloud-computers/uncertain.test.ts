/*
 * The tests here separate what a computer did from what the services recorded about it, by
 * settling a receipt as uncertain, by killing the computer, or by sending it a secret. Each starts
 * its own services, so planned faults, holds and model steps do not pass from one test to the
 * next. These have to be set up before the operation that they are meant for, since they apply to
 * what comes next.
 */
import { expect, test } from 'vitest'
import { TestComputer } from '../support/services/cloud-computer.ts'
import { startServices, steps, type TestServices } from '../support/services.ts'

/** The computer carries the next operation out, but the relay is told that nobody knows. */
function doubtNextReceipt({ faults, office: { relay } }: TestServices, { id }: TestComputer): void {
  faults.next(/workspace\/operations/, async work => {
    // The relay has `uncertain` on record before `work()` serves the request, while the reply
    // itself is the genuine one.
    const operationId = relay.operations.findNext(id)?.operation.operation_id ?? ''
    relay.operations.settle(id, operationId, { status: 'uncertain', result: {} })
    return { reply: await work() }
  })
}

test('an uncertain operation that took effect is found in the catalogue or the history', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services)
  const ofProject = { session_id: undefined }
  const operations = [
    [
      () => computer.operate('project.update', { ...ofProject, expected_revision: 0, patch: { name: '常氧' } }),
      'revision',
    ],
    [() => computer.operate('session.create', ofProject), 'session_id'],
    [() => computer.operate('session.files', { expected_revision: 0, paths: [] }), 'revision'],
    [async () => computer.outcomeOf(await computer.submit('你好')), 'session_id'],
  ] as const
  // The operations are wrapped in functions so that none is sent before its own fault is in place.
  for (const [carryOut, field] of operations) {
    doubtNextReceipt(services, computer)
    const { status, result } = await carryOut()
    // `uncertain` matches neither word, and the field cannot come from the empty result that was
    // settled, so both must have been looked up elsewhere.
    expect(status).toMatch(/applied|accepted_by_runtime/)
    expect(result).toHaveProperty(field)
  }
  const { items } = await computer.page(({ status }) => status === 'completed')
  // Exactly one message shows that the doubt did not lead to a second sending.
  expect(items.filter(({ type }) => type === 'userMessage')).toHaveLength(1)
})

test('an uncertain message is found in the queue, and a turn that its computer died in is not called completed', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services, { offer: 'basic' })
  // Gives undefined while no session is listed, which a poll simply waits out.
  const listedStatus = async () => (await computer.workspace()).sessions[0]?.status
  await computer.send('你好')
  await expect.poll(listedStatus, { timeout: 50_000 }).toBe('completed')
  // The silence keeps this turn running, so that the next message has to queue and the kill falls
  // inside a turn.
  services.model.next([steps.say('正在比较'), steps.silence()])
  await computer.send('比较两组')

  doubtNextReceipt(services, computer)
  expect(await computer.operate('queue.enqueue', { text: '再画图' })).toMatchObject({ status: 'applied' })
  await expect.poll(listedStatus).toBe('running')
  computer.kill()
  // `recovering` is awaited first, because `ready` could still be the state from before the kill.
  await computer.untilState('recovering')
  await computer.untilState('ready')
  // The pattern `[{}]` accepts any item but just one of them, so the queued message must have
  // outlived the computer.
  expect(await computer.page()).toMatchObject({ status: 'interrupted', composer: { items: [{}] } })
  expect(await listedStatus()).toBe('interrupted')
})

test('a message that its computer died over comes back with its file, and can be sent again', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services)
  const attachment_ids = [await computer.upload(new File(['1'], 'a.txt'))]
  // Holding the download fixes the moment of the kill: the message has been submitted, but its
  // file has not arrived.
  const fetching = services.hold(/^GET .*\/attachments\//)
  const submission = await computer.submit('看这个', { attachment_ids })
  await fetching.arrived
  computer.kill()

  const lost = { status: 'rejected', result: { code: 'CLOUD_EXECUTION_INTERRUPTED' } }
  expect(await computer.outcomeOf(submission)).toMatchObject(lost)
  // The same attachment id is used again without a new upload, so the file must survive the
  // rejected message.
  const again = await computer.outcomeOf(await computer.submit('看这个', { attachment_ids }))
  const { items } = await computer.page(({ status }) => status === 'completed')
  expect(items.filter(({ type }) => type === 'userMessage')).toMatchObject([{ clientId: again.client_message_id }])
})

test('a secret answer stays nowhere in the services once the computer has it', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services)
  const options = ['稍后', '不用'].map(label => ({ id: label, label }))
  const question = { id: 'key', title: '密钥是什么？', options, recommendedOptionId: '稍后', secret: true }
  // Two model answers are lined up: the first asks the question, the second ends the turn after
  // the reply.
  services.model.next([steps.call('request_user_input', { purpose: 'information', questions: [question] })])
  services.model.next([steps.say('收到')])
  await computer.send('问我')
  const { turn_id, questions } = await computer.page(page => page.questions.length > 0)
  const answer = { turn_id, question_key: questions[0]?.key, answers: ['open-sesame'] }
  const { status, operation_id } = await computer.operate('session.answer', answer)
  const page = await computer.page(page => page.status === 'completed')

  const { relay, computers } = services.office
  const kept = [
    relay.operations.find(computer.id, operation_id),
    computers.ledger.find(services.trial.id, operation_id),
  ]
  expect(status).toBe('applied')
  // The records are searched as whole JSON text, so the answer would be noticed in whichever field
  // it sat.
  expect(JSON.stringify([kept, page])).not.toContain('open-sesame')
})
