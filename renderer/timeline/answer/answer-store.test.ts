/*
 * Tests how the store behaves when a reaction fails, when the account changes and when an answer
 * has no request id. Each test starts a store on a fake desktop that keeps the state of one
 * reaction, then looks at the store's state and at the requests sent.
 */
import { expect, onTestFinished, test } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import type { AnswerFeedbackState, AnswerSource } from '../../../common/sharing/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { raiseWindowEvent } from '../../base/index.ts'
import { aPageOn } from '../../base/page.fixture.ts'
import { AnswerStore } from './answer-store.ts'

/** The first reaction is recorded, and then fails with `code`. */
function anAnswer(code?: string) {
  const fake = new FakeDesktop()
  aPageOn(fake)
  let known: AnswerFeedbackState = { state: 'none', revision: 4 }
  fake.answerKinds('vrd:answer-feedback', {
    source: () => ({ source: { key: 'k' } as AnswerSource }),
    state: () => ({ state: known }),
    reaction: ({ state, expectedRevision }) => {
      // Recorded before the failure below, like a service whose confirmation gets lost on the way.
      known = { state, revision: expectedRevision + 1 }
      if (code && reactions().length === 1) throw new DesktopError(code, '未确认')
      return { receipt: {} }
    },
  })
  const reactions = () => fake.askedKind('vrd:answer-feedback', 'reaction')
  const answer = new AnswerStore({ sessionId: 's', turnId: 't', itemIds: ['i'], revision: 1 })
  onTestFinished(answer.start())
  return { fake, answer, reactions }
}

// A timeout leaves the outcome open, so the same dislike is repeated under its old id: one
// operation. A conflict drops it, and the next press starts from the recorded dislike at revision
// 5 and takes it back: two operations.
test.each([
  ['NETWORK_TIMEOUT', { state: 'dislike', expectedRevision: 4 }, 1],
  ['REACTION_REVISION_CONFLICT', { state: 'none', expectedRevision: 5 }, 2],
])('after %s the next press sends %j', async (code, second, operations) => {
  const { answer, reactions } = anAnswer(code)
  await answer.toggleDislike()
  expect(answer.state).toMatchObject({ notice: '未确认', busy: false })
  await answer.toggleDislike()
  expect(reactions()[1]).toMatchObject(second)
  expect(new Set(reactions().map(({ operationId }) => operationId)).size).toBe(operations)
  expect(Boolean(answer.state.reported)).toBe(second.state === 'dislike')
})

test('a change of account closes the dialog, and nothing more is sent', async () => {
  const { answer, reactions } = anAnswer()
  await answer.openFeedback()
  // Comes while the dialog is open. The press after it fails at the source, before any reaction is
  // sent.
  raiseWindowEvent('vrd:account-changed')
  await answer.toggleDislike()
  expect(answer.state.reported).toBeUndefined()
  expect(answer.state.notice).toBe('页面已关闭。')
  expect(reactions()).toEqual([])
})

test('an answer without a request id copies nothing', async () => {
  const { fake, answer } = anAnswer()
  await answer.copyRequestId()
  expect(answer.state.notice).toBe('这条历史回答暂无可关联的请求 ID。')
  expect(fake.asked('vrd:copy-text')).toEqual([])
})
