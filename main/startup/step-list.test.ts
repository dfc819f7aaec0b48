/*
 * Checks the contract of the step list: results flow on to later steps, failures carry the step's
 * name, quitting stops the list, and a result that can't be merged is refused.
 */
import { expect, test, vi } from 'vitest'
import { StepList } from './step-list.ts'

test('a step gets what the earlier ones made, and each is timed', async () => {
  const open = vi.fn()
  const list = new StepList<{ folder: string }>()
    .step('user-data-folder', async ({ folder }) => ({ file: `${folder}/key` }))
    .step('local-data', ({ file }) => void open(file))

  const timings = await list.run({ folder: '/data' }, () => false)

  expect(open).toHaveBeenCalledWith('/data/key')
  // The second step returns undefined, which adds nothing to the services but is still timed.
  expect(timings).toEqual(list.names.map(step => ({ step, durationMs: expect.any(Number) })))
})

// Only an Error has its message passed on. Any other thrown value, such as the text here, is
// reported as "unknown".
test.each([
  [new Error('no such file'), 'no such file (in step build-info)'],
  ['a text', 'unknown (in step build-info)'],
])('a failure names its step and ends the list', async (failure, message) => {
  const later = vi.fn()
  const list = new StepList().step('build-info', () => Promise.reject(failure)).step('main-window', later)

  await expect(list.run({}, () => false)).rejects.toThrow(message)
  expect(later).not.toHaveBeenCalled()
})

test('nothing is made any more once the application is quitting', async () => {
  let quitting = false
  const later = vi.fn()
  const quit = () => {
    quitting = true
  }

  await new StepList()
    .step('local-data', quit)
    .step('account-restore', later)
    .run({}, () => quitting)

  expect(later).not.toHaveBeenCalled()
})

// An AbortController has its own prototype and so isn't a plain object; `folder` clashes with what
// the list was given.
test.each([
  [new AbortController(), 'What a step makes needs a name'],
  [{ folder: '/other' }, 'There is a "folder" already'],
])('what step %# answers is not mixed among the services', async (result, message) => {
  const list = new StepList<{ folder: string }>().step('build-info', () => result)
  await expect(list.run({ folder: '/data' }, () => false)).rejects.toThrow(`${message} (in step build-info)`)
})
