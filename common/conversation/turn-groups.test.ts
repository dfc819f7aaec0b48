/*
 * Checks how a flat list of items is split into turns, which status each turn gets and whether it
 * is still open, and which messages count as its final answers. The status cases share one
 * conversation of two turns and vary only the state around it.
 */
import { expect, test } from 'vitest'
import { aConversation, anItem, aTurn, aUserMessage } from './conversation.fixture.ts'
import type { ConversationState } from './conversation-state.ts'
import type { DisplayItem } from './display-item.ts'
import { groupTurns, selectFinalAnswers, type TurnGroup, turnFinalAnswers } from './turn-groups.ts'

const items = [...aTurn({ id: 't1' }).items, ...aTurn({ id: 't2' }).items]

test('an item joins its turn wherever it stands, and only the first turn can be partial', () => {
  const request = aUserMessage()
  const next = aUserMessage({ id: 't2:request' })
  // The id has a second colon: the turn id ends at the first, so this item still belongs to `t1`.
  const patch = anItem({ id: 't1:patch:1', type: 'fileChange' })

  expect(groupTurns(aConversation({ items: [request, next, patch] }), true)).toMatchObject([
    { id: 't1', items: [request, patch], patches: [patch], firstResponse: patch.id, partial: true },
    { id: 't2', items: [next], patches: [], firstResponse: undefined, partial: false },
  ])
})

// A turn's own timing is asked first, and the conversation's status fills in only for the last
// turn. With `failed` and no timings, `t1` therefore stays `unknown` although it is settled.
test.each<[string, Partial<ConversationState>, string[]]>([
  ['the state’s status counts for the last turn only', { status: 'failed' }, ['unknown', 'failed']],
  [
    'a timing goes before it',
    { status: 'failed', turnTimings: { t2: { status: 'completed' } } },
    ['unknown', 'completed'],
  ],
  ['the named turn runs', { status: 'running', turnId: 't1' }, ['unknown, open', 'unknown']],
  ['without a name the last one runs', { status: 'starting' }, ['unknown', 'unknown, open']],
  [
    'unless it is known to have ended',
    { status: 'starting', turnTimings: { t2: { status: 'completed' } } },
    ['unknown', 'completed'],
  ],
  ['a turn left in progress', { turnTimings: { t1: { status: 'inProgress' } } }, ['unknown, open', 'unknown']],
])('status of turns: %s', (_, state, expected) => {
  const turns = groupTurns(aConversation({ items, ...state }))
  // The suffix `open` marks a turn that isn't settled.
  expect(turns.map(({ status, settled }) => (settled ? status : `${status}, open`))).toEqual(expected)
})

// The numbers are the positions of the expected messages. In the last row the three unfit messages
// are dropped before the last one is picked, so the choice falls on the first; a closing
// commentary, in contrast, is not skipped in favour of an earlier message.
test.each<[string, Partial<DisplayItem>[], number[]]>([
  ['all that are marked', [{ phase: 'final_answer' }, { phase: 'final_answer' }, {}], [0, 1]],
  ['else the last without a phase', [{}, {}], [1]],
  ['none when the last is commentary', [{}, { phase: 'commentary' }], []],
  ['no blank, streaming or asking one', [{}, { text: ' ' }, { status: 'inProgress' }, { delivery: 'async' }], [0]],
])('final answers: %s', (_, fields, expected) => {
  const messages = fields.map((each, index) => anItem({ id: `t1:${index}`, ...each }))
  expect(selectFinalAnswers(aTurn({ items: messages }))).toEqual(expected.map(index => messages[index]))
})

// The default turn is settled, whole and completed and has an answer, so the one field in each row
// is what empties the result.
test.each<Partial<TurnGroup>>([{ settled: false }, { partial: true }, { status: 'unknown' }])(
  'a turn with %o has no final answers',
  fields => expect(selectFinalAnswers(aTurn(fields))).toEqual([]),
)

test('a turn’s answers are found by its id', () => {
  // The completed status reaches only `t2`, the last turn, which needs a final status to have
  // answers.
  const state = aConversation({ items, status: 'completed' })
  expect(turnFinalAnswers(state, 't2')?.answers).toMatchObject([{ id: 't2:answer' }])
  expect(turnFinalAnswers(state, 't3')).toBeUndefined()
})
