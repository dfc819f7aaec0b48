import { expect, test } from 'vitest'
import { asyncQuestionList, checkAsyncAnswers } from './async-questions.ts'
import { agentWaitTimeout } from './collaboration-display.ts'
import { truncateFileChanges } from './file-changes.ts'
import { planUpdateInteraction } from './plan-update.ts'
import { mergeToolSearch, toolSearchInteraction } from './tool-search.ts'

const aChange = (more: object = {}) => ({ path: 'a.py', kind: { type: 'add' }, diff: '+1', ...more })

test.each([
  ['a small patch', [aChange()], 1, 2, undefined],
  ['too many files', Array(150).fill(aChange()), 100, 2, true],
  ['an unknown kind', [aChange({ kind: { type: 'rename' } }), aChange()], 1, 2, true],
  ['too many lines', [aChange({ diff: 'x\n'.repeat(12_000) }), aChange()], 1, 19_999, true],
  ['too long a line', [aChange({ diff: 'x'.repeat(200_001) })], 1, 200_000, true],
])('file changes: %s', (_, given, count, firstLength, isTruncated) => {
  const { changes, truncated } = truncateFileChanges(given)
  expect(changes.length).toBe(count)
  expect(changes[0]?.diff.length).toBe(firstLength)
  expect(truncated).toBe(isTruncated)
})

test.each([
  [['completed', 'inProgress', 'pending'], undefined],
  [['inProgress', 'in_progress'], true],
  [['done'], true],
  [Array(101).fill('pending'), true],
])('plan %#', (statuses, invalid) => {
  expect(planUpdateInteraction({ plan: statuses.map(status => ({ step: '比对', status })) }).invalid).toBe(invalid)
})

const search = (item: object) => toolSearchInteraction({ call_id: 'c', ...item }, 'turn', 'new') ?? expect.unreachable()
const output = (tools: unknown) => search({ type: 'tool_search_output', status: 'completed', tools })

test('a search counts all that it found, unless its output is malformed', () => {
  const many = output([{ type: 'namespace', name: 'vrd', tools: Array(130).fill({ name: 'tool' }) }])
  expect(many).toMatchObject({ status: 'success', count: 130, truncated: true, tools: { length: 100 } })
  expect(many.tools[0]).toEqual({ name: 'tool', source: 'vrd' })
  expect(output([{ name: 'tool' }, {}]).status).toBe('unconfirmed')
  expect(output([]).status).toBe('empty')
})

test('call and output of a search give the same record in either order', () => {
  const call = search({ type: 'tool_search_call', arguments: '{"query":"云盘"}' })
  const found = output([{ name: 'a' }])
  expect(mergeToolSearch(call, found)).toMatchObject({ id: 'turn:search:c', query: '云盘', status: 'success' })
  expect(mergeToolSearch(found, call)).toEqual(mergeToolSearch(call, found))
})

test('one malformed question voids them all', () => {
  expect(asyncQuestionList([{ title: '对照组？', options: null, secret: 1 }])).toEqual([{ title: '对照组？' }])
  expect(asyncQuestionList([{ title: '对照组？' }, { title: '物种？', options: [] }])).toBeUndefined()
})

test('answers must be complete, and fit into one message', () => {
  const questions = Array(3).fill({ title: '对照组？' })
  expect(checkAsyncAnswers(questions, [' a ', 'b', 'c'])).toEqual(['a', 'b', 'c'])
  expect(() => checkAsyncAnswers(questions, ['a', ' ', 'c'])).toThrow('请回答全部问题。')
  expect(() => checkAsyncAnswers(questions, Array(3).fill('x'.repeat(20_000)))).toThrow('答复过长')
})

test('a wait lasts as long as the runtime lets it', () => {
  const given = [{}, { timeout_ms: 5000 }, { timeout_ms: 60_000 }, { timeout_ms: 4_000_000 }, null]
  expect(given.map(agentWaitTimeout)).toEqual([30_000, 10_000, 60_000, undefined, undefined])
})
