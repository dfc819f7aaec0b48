/*
 * Checks what an AsyncAnswerStore sends when it ends and how it keeps the errors of drafts and
 * submissions apart. Each test passes in a send function that fails on demand and then compares
 * the calls or the two error fields.
 */
import { expect, onTestFinished, test } from 'vitest'
import { AsyncAnswerStore } from './async-answer-store.ts'

test.each([
  ['was refused keeps its reason', 'failed', ['submit']],
  ['never arrived is saved as a draft', 'draft', ['submit', 'draft']],
] as const)('on leaving, an answer that %s', async (_, status, expected) => {
  const sent: string[] = []
  const store = new AsyncAnswerStore([{ title: '物种？', options: ['小鼠'] }], undefined, async operation => {
    sent.push(operation)
    // Only the submission fails, so a draft sent on leaving goes through and shows up in the list.
    if (operation === 'submit') throw new Error('答复未被接受。')
  })
  const end = store.start()
  await store.submit()
  store.follow({ status, answers: ['小鼠'] })
  end()
  expect(sent).toEqual(expected)
})

test('a draft that is saved at last takes its own failure back, and not that of the submission', async () => {
  // One outcome per send, in order, with undefined for success. The list is empty at the end only
  // if all four were used.
  const failures = ['没存上', undefined, '没发出', undefined]
  const store = new AsyncAnswerStore([{ title: '物种？' }], undefined, async () => {
    const failure = failures.shift()
    if (failure) throw new Error(failure)
  })
  onTestFinished(store.start())
  const errors = () => [store.state.error, store.state.draftError]
  store.answer(0, '小鼠')
  await store.saveDraft()
  expect(errors()).toEqual(['', '没存上'])
  await store.saveDraft()
  expect(errors()).toEqual(['', ''])
  await store.submit()
  await store.saveDraft()
  expect([...errors(), failures]).toEqual(['没发出', '', []])
})
