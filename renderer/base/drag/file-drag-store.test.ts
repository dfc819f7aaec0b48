/*
 * Tests the life of a drag ticket: asked for on hover or drag, used once it is there, renewed near
 * its end and released when no longer needed. Each test holds the desktop's answers back and gives
 * them one by one, so it can act while a request is under way.
 */
import { expect, test } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn, pass } from '../page.fixture.ts'
import { raiseWindowEvent } from '../window-events.ts'
import { FileDragStore } from './file-drag-store.ts'

function aDragSource() {
  const fake = new FakeDesktop()
  aPageOn(fake)
  const waiting = fake.hold('vrd:file-drag-prepare')
  const store = new FileDragStore()
  const end = store.start()
  store.reset({ kind: 'project-file', projectId: 'project', relativePath: 'a.csv' })
  // Settles the oldest held request, with a ticket valid for twelve seconds or with an error. If
  // none is waiting it does nothing, so a missing request shows up only in the later expectations.
  async function answer(outcome: string | DesktopError) {
    await pass()
    const call = waiting.shift()
    if (typeof outcome === 'string') call?.resolve({ ticket: outcome, name: 'a.csv', expiresAt: Date.now() + 12_000 })
    else call?.reject(outcome)
    await pass()
  }
  const hover = () => void store.prepare({ passive: false })
  const started = () => fake.sent('vrd:file-drag-start').flat()
  const released = () => fake.sent('vrd:file-drag-release').flat()
  return { fake, store, end, answer, hover, started, released }
}

test('a drag that comes before its ticket asks for another, which starts at once', async () => {
  const { store, answer, hover, started } = aDragSource()
  hover()
  store.beginDrag({ dirty: false })
  expect(store.state.status).toBe('正在准备文件，完成后再拖一次')
  await answer('first')
  expect(store.state).toEqual({ phase: 'ready', status: '文件已准备好，可拖出到其他应用' })
  // The drag goes ahead with unsaved edits, but the status says that the saved version is dragged.
  store.beginDrag({ dirty: true })
  expect(started()).toEqual(['first'])
  expect(store.state.status).toBe('拖出的是已保存的版本')
})

test('a file that is wanted during a passive preparation is prepared even when that was declined', async () => {
  const { fake, store, answer } = aDragSource()
  void store.prepare({ passive: true })
  // The drag comes while the passive request is open, so its refusal must lead to a second, active
  // one.
  store.beginDrag({ dirty: false })
  await answer(new DesktopError('DRAG_DEFERRED', '拖动前将准备文件。'))
  expect(store.state.status).toBe('正在准备文件…')
  await answer('first')
  expect(store.state.status).toBe('文件已准备好，可拖出到其他应用')
  expect(fake.asked('vrd:file-drag-prepare')).toMatchObject([{ passive: true }, { passive: false }])
})

test('a ticket is renewed only in its last three seconds', async () => {
  const { fake, answer, hover, released } = aDragSource()
  hover()
  await answer('first')
  // After 8 of 12 seconds 4 are left, and hovering asks for nothing. After 10 only 2 are left, and
  // it does.
  await pass(8000)
  hover()
  await pass(2000)
  expect(fake.asked('vrd:file-drag-prepare')).toHaveLength(1)
  hover()
  await answer('second')
  expect(released()).toEqual(['first'])
})

test.each([
  ['DRAG_BUSY', 'preparing'],
  ['FILE_UNAVAILABLE', 'error'],
])('%s is told only to somebody who drags', async (code, phase) => {
  const { store, answer, hover } = aDragSource()
  hover()
  await answer(new DesktopError(code, '原因'))
  // A failure after mere hovering leaves no trace in the state.
  expect(store.state).toEqual({ phase: 'idle', status: '' })
  store.beginDrag({ dirty: false })
  await answer(new DesktopError(code, '原因'))
  expect(store.state).toEqual({ phase, status: '原因' })
})

test('a drag that failed in the main process gets a fresh ticket', async () => {
  const { fake, store, answer, hover, started } = aDragSource()
  hover()
  await answer('stale')
  store.beginDrag({ dirty: false })
  // Nobody hovers again here: the pushed error alone must bring the next request.
  fake.push('vrd:file-drag-error', { ticket: 'stale', message: '文件已变化' })
  await answer('fresh')
  store.beginDrag({ dirty: false })
  expect(started()).toEqual(['stale', 'fresh'])
})

test('a change of account and the end of the view release the ticket, also one that comes late', async () => {
  const { store, end, answer, hover, released } = aDragSource()
  hover()
  await answer('held')
  raiseWindowEvent('vrd:account-changed')
  expect(store.state.phase).toBe('idle')
  hover()
  // The view ends with a request still open. Its ticket arrives with nobody to use it and must be
  // given back.
  end()
  await answer('late')
  expect(released()).toEqual(['held', 'late'])
})
