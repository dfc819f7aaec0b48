import { expect, test } from 'vitest'
import { AsyncAnswerStore } from './async-answer-store.ts'

test.each([
  ['was refused keeps its reason', 'failed', ['submit']],
  ['never arrived is saved as a draft', 'draft', ['submit', 'draft']],
] as const)('on leaving, an answer that %s', async (_, status, expected) => {
  const sent: string[] = []
  const store = new AsyncAnswerStore([{ title: '物种？', options: ['小鼠'] }], undefined, async operation => {
    sent.push(operation)
    if (operation === 'submit') throw new Error('答复未被接受。')
  })
  const end = store.start()
  await store.submit()
  store.follow({ status, answers: ['小鼠'] })
  end()
  expect(sent).toEqual(expected)
})
