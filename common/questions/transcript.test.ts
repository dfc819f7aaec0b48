/*
 * Checks the text of answer summaries and which conversation items become transcript entries. The
 * asynchronous cases start from one matching trio of asking item, reply and record, and then spoil
 * one part of it at a time.
 */
import { expect, test } from 'vitest'
import type { AsyncAnswerRecord, TranscriptItem } from './async-answers.ts'
import { aHitlRecord } from './questions.fixture.ts'
import { decisionSummary, hitlTranscriptEntries } from './transcript.ts'

test('a summary numbers its answers, hides a secret one and leaves a missing one empty', () => {
  // Eleven questions go one past the ten Chinese ordinals, so the last falls back to digits. Only
  // two answers are given, which leaves the third onwards empty.
  const questions = Array.from({ length: 11 }, (_, index) => ({ secret: index === 1 }))
  const lines = decisionSummary(questions, ['TPM', 'hunter2']).split('\n')

  expect(lines.slice(0, 3)).toEqual(['决策一：TPM', '决策二：已填写', '决策三：'])
  expect(lines.slice(9)).toEqual(['决策十：', '决策11：'])
})

/**
 * Its id is the key that `aHitlRecord` builds by default, so the record is found under it.
 */
const call: TranscriptItem = { id: 't1:call', type: 'hitl', text: '' }

test.each([
  ['user', '决策一：TPM'],
  ['plan_default', '计划已采用默认选项\n\n决策一：TPM'],
  ['timeout_recommended', '已自动采用推荐项\n\n决策一：TPM'],
] as const)('the entry of a question answered by %s', (resolutionSource, text) => {
  const hitl = { [call.id]: aHitlRecord({ status: 'answered', revision: 3, resolutionSource }) }
  expect(hitlTranscriptEntries([call], { answers: {}, hitl })).toEqual([
    { id: 'hitl:t1:call', anchorId: 'hitl:t1:call', revision: 3, kind: 'hitl', text },
  ])
})

test.each(['submitting', 'cancelled'] as const)('a question that is %s has no entry', status => {
  expect(hitlTranscriptEntries([call], { answers: {}, hitl: { [call.id]: aHitlRecord({ status }) } })).toEqual([])
})

const asking: TranscriptItem = {
  id: 't1:ask',
  type: 'agentMessage',
  text: '',
  delivery: 'async',
  questions: [{ title: '物种？' }],
}
/**
 * Its `clientId` equals the record's `clientUserMessageId`, and that ties the message to the
 * question.
 */
const reply: TranscriptItem = { id: 't2:reply', type: 'userMessage', text: '答复：小鼠', clientId: 'sent' }
const answered: AsyncAnswerRecord = { status: 'answered', answers: ['小鼠'], clientUserMessageId: 'sent' }

test('the message that answered asynchronous questions is listed as their answers', () => {
  expect(hitlTranscriptEntries([asking, reply], { answers: { [asking.id]: answered } })).toMatchObject([
    { id: 'hitl:t1:ask', kind: 'hitl', text: '决策一：小鼠' },
  ])
})

// Each case breaks one condition of the pairing. The reply must then appear as an ordinary
// message, so that nothing the user wrote is lost.
test.each<[string, Partial<AsyncAnswerRecord>, TranscriptItem[]]>([
  ['its sending is uncertain', { status: 'uncertain' }, [reply]],
  ['the answers don’t fit the questions', { answers: ['小鼠', '肝'] }, [reply]],
  ['two messages carry its client id', {}, [reply, { ...reply, id: 't3:reply' }]],
  ['neither has a client id', { clientUserMessageId: undefined }, [{ ...reply, clientId: undefined }]],
])('it stays a plain message when %s', (_, record, messages) => {
  // The asking item stays in the list but yields no entry, so only the messages are expected.
  const entries = hitlTranscriptEntries([asking, ...messages], { answers: { [asking.id]: { ...answered, ...record } } })
  expect(entries).toMatchObject(messages.map(({ id, text }) => ({ id, kind: 'message', text })))
})
