/*
 * Tests how answers to asynchronous questions are drafted, sent and checked against a fixture
 * host. The host logs what was sent and received, keeps a separate disk copy, and can run a hook
 * or fail at a named point. Together the cases cover the order of saving and sending, refusals
 * that must send nothing, the masking of secrets, and the lock on an answer whose outcome is
 * unknown.
 */
import { expect, test } from 'vitest'
import { anItem } from '../../../common/conversation/conversation.fixture.ts'
import { maskSecretHitlAnswers } from '../../../common/questions/index.ts'
import type { AsyncQuestion } from '../../../common/runtime/index.ts'
import { aQueueItem } from '../../../common/workbench/workbench.fixture.ts'
import { RuntimeRpcError } from '../../agent/index.ts'
import { asyncAnswer } from './async-answer.ts'
import { anOpenSession, outcomeOf } from './queue-host.fixture.ts'

/**
 * What the agent gets for the answers in `submit`, with ' 0.05 ' trimmed to 0.05.
 */
const text = '问题：物种？\n答复：小鼠\n\n问题：阈值？\n答复：0.05'

async function aQuestion(last: Partial<AsyncQuestion> = {}) {
  const { host, connection } = await anOpenSession()
  const questions = [
    { title: '物种？', options: ['小鼠', '人'] },
    { title: '阈值？', ...last },
  ]
  connection.state.items = [anItem({ id: 'ask', delivery: 'async', questions })]
  // Resolves to 'done' or to a text with the error's code and message, so a refusal can be
  // compared as a string.
  const answer = (operation: 'draft' | 'submit' | 'reconcile', answers?: string[]) =>
    outcomeOf(asyncAnswer(host, { kind: 'asyncAnswer', sessionId: 's1', itemId: 'ask', operation, answers }))
  const submit = () => answer('submit', ['小鼠', ' 0.05 '])
  return { host, connection, answer, submit, record: () => host.data.interactions.s1?.answers.ask }
}

test.each([
  ['completed', 'start'],
  ['running', 'steer'],
] as const)('with the turn %s, an answer goes as a %s, saved first and only once', async (status, as) => {
  const { host, connection, submit } = await aQuestion()
  connection.state.status = status
  // Looks at the disk at the moment of the request: the lock must be stored before the message
  // leaves.
  host.at('request', () => expect(host.disk.interactions.s1?.answers.ask?.status).toBe('sending'))
  expect(await submit()).toBe('done')
  expect(await submit()).toContain('ANSWER_LOCKED')
  expect(host.sent).toEqual([`${as}:${text}`])
  expect(host.disk.interactions.s1?.answers.ask?.status).toBe('answered')
})

// The function upsets one precondition, and the optional list replaces the valid answers. A blank
// second answer passes the draft check and fails for being incomplete, while a single answer for
// two questions already fails the draft check.
test.each<[string, (question: Awaited<ReturnType<typeof aQuestion>>) => unknown, string[]?]>([
  ['INVALID_INPUT 请回答全部问题。', () => {}, ['人', ' ']],
  ['INVALID_INPUT 答复格式无效或过长。', () => {}, ['人']],
  ['INVALID_INPUT 此提问暂不可答复。', ({ connection }) => connection.state.items.pop()],
  ['INVALID_THREAD', ({ host }) => host.open('s2')],
  ['ANSWER_UNAVAILABLE 当前正在启动', ({ connection }) => Object.assign(connection, { connected: false })],
  ['ANSWER_UNAVAILABLE 请先核对', ({ host }) => host.composer.items.push(aQueueItem({ status: 'uncertain' }))],
  ['ACCOUNT_CHANGED', ({ host }) => host.at('account', () => host.switchAccount())],
])('%s sends nothing', async (expected, arrange, answers = ['人', '0.01']) => {
  const question = await aQuestion()
  await arrange(question)
  expect(await question.answer('submit', answers)).toContain(expected)
  expect(question.host.sent).toEqual([])
})

test('a secret answer reaches the model, and nothing that another device is shown', async () => {
  const { host, connection, submit } = await aQuestion({ secret: true })
  await submit()
  expect(host.sent).toEqual([`start:${text}`])
  expect(Object.values(connection.userMessages)).toMatchObject([{ text: text.replace('0.05', '已填写') }])
  // The stored answer stays complete, and the secret is blanked in the masked copy.
  expect(maskSecretHitlAnswers(host.data.interactions.s1)?.answers.ask?.answers).toEqual(['小鼠', ''])
})

test('a draft is still saved after the user has left the session', async () => {
  const { host, answer, record } = await aQuestion()
  await host.open('s2')
  await answer('draft', ['人', ''])
  expect(record()).toEqual({ status: 'draft', answers: ['人', ''] })
})

test.each([
  ['response', 'answered'],
  ['request', 'failed'],
])('an unknown outcome at the %s locks the answer until a check finds it %s', async (wait, checked) => {
  const { host, answer, submit, record } = await aQuestion()
  // A failure at the response means that the message had arrived, one at the request that it had
  // not. The later check tells the two apart.
  host.failAt(wait, new RuntimeRpcError(-32080))
  await submit()
  const id = record()?.clientUserMessageId
  expect(record()?.status).toBe('uncertain')
  expect(await submit()).toContain('ANSWER_LOCKED')
  await answer('reconcile')
  expect(record()?.status).toBe(checked)
  await submit()
  // One message arrives in both cases. After `answered` the last submit is refused, and after
  // `failed` it sends again under the first id.
  expect(host.received.map(message => message.clientUserMessageId)).toEqual([id])
})
