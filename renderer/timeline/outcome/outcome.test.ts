/*
 * Checks two pure functions on small hand-made conversations and file lists: which plan belongs to
 * the running turn, and how files that share a name are labelled.
 */
import { expect, test } from 'vitest'
import { aConversation, aUserMessage } from '../../../common/conversation/conversation.fixture.ts'
import { emptyInteractions, type PlanUpdateRecord, type TurnTiming } from '../../../common/conversation/index.ts'
import { currentPlanOf } from './current-plan.ts'
import { deliverableLabel } from './deliverable-label.ts'

/**
 * Shared by the cases and compared by identity, so a copy of the right plan would fail too.
 */
const done: PlanUpdateRecord = { plan: [{ step: '读表', status: 'completed' }] }
const open: PlanUpdateRecord = { plan: [{ step: '画图', status: 'pending' }] }

test.each<[string, Record<string, PlanUpdateRecord>, Record<string, TurnTiming>, PlanUpdateRecord | undefined]>([
  ['its own, even when that is done', { t2: open, t3: done }, {}, done],
  ['the one that a stopped turn left open', { t1: open }, { t2: { status: 'interrupted' } }, open],
  ['none from before a completed turn', { t1: open }, { t2: { status: 'completed' } }, undefined],
  ['none from before a finished plan', { t1: open, t2: done }, {}, undefined],
  [
    'that of a turn without items, by its start',
    { t2: done, silent: open },
    { silent: { status: 'failed', startedAt: 5 }, t3: { status: 'inProgress', startedAt: 9 } },
    open,
  ],
])('the running turn shows %s', (_case, plans, turnTimings, shown) => {
  // `silent` gets no item in any case. Its start at 5 lies before 9, that of t3, so the order
  // becomes t1, t2, silent, t3 and its open plan is met before the done one of t2.
  const items = ['t1', 't2', 't3'].map(turnId => aUserMessage({ id: `${turnId}:request` }))
  const interactions = { ...emptyInteractions(), plans }
  expect(currentPlanOf(aConversation({ status: 'running', turnId: 't3', items, interactions, turnTimings }))).toBe(
    shown,
  )
})

test('files of one name are told apart by as few folders as it takes', () => {
  const paths = ['/p/a/x/report.pdf', '/p/b/x/report.pdf', 'C:\\p\\y\\report.pdf', '/p/a/figure.svg']
  const files = paths.map(path => ({ path, name: path.split(/[/\\]/).at(-1) ?? '' }))
  // One folder gives `x` for both of the first two, so they need a second; `y` is unique at once.
  expect(files.map(file => deliverableLabel(file, files))).toEqual([
    'report.pdf · a/x',
    'report.pdf · b/x',
    'report.pdf · y',
    'figure.svg',
  ])
})
