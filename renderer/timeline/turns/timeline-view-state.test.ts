/*
 * Checks when the view state is sent to the desktop: gathered toggles, toggles during a save, the
 * last save at the end of the view, and retries. Fake timers drive the delays, and a fake desktop
 * records each patch it is asked to store.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { TimelineViewState } from './timeline-view-state.ts'

function aViewState(failures = 0) {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const patches: Record<string, boolean>[] = []
  const { desktop } = new FakeDesktop().answer('vrd:workbench-view-state', ({ sessionId, patch }) => {
    // `push` returns the new length, so with 3 failures the first three requests are refused and
    // the fourth succeeds.
    if (patches.push(patch) <= failures) throw new DesktopError('INVALID_INPUT', '无效操作。')
    return { sessionId, patch }
  })
  const store = new TimelineViewState(desktop, 1)
  return { store, patches, end: store.start() }
}

test('quick toggles go out as one patch, and the last one still does when the page goes', async () => {
  const { store, patches, end } = aViewState()
  store.update('s1', { a: true })
  store.update('s1', { b: true })
  // Well past the gathering delay of 120 ms, so the first patch is out before the next toggle.
  await vi.advanceTimersByTimeAsync(1000)
  store.update('s1', { a: false })
  end()
  await vi.advanceTimersByTimeAsync(0)
  expect(patches).toEqual([{ a: true, b: true }, { a: false }])
})

test('what is toggled during a save is still stored when the page goes before its end', async () => {
  const { store, patches, end } = aViewState()
  store.update('s1', { a: true })
  // Starts the save without letting its promise settle, so the next toggle falls into the running
  // request.
  vi.advanceTimersByTime(120)
  store.update('s1', { b: true })
  end()
  await vi.advanceTimersByTimeAsync(0)
  expect(patches).toEqual([{ a: true }, { b: true }])
})

test('a failed save is tried twice more and then waits for the user, while the flags stay as they were set', async () => {
  const { store, patches } = aViewState(3)
  store.update('s1', { a: true })
  // Covers the first attempt after 120 ms and both retries, 1000 ms apart.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(patches).toHaveLength(3)
  expect(store.state).toEqual({ flags: { s1: { a: true } }, errors: { s1: '视图状态暂未保存，当前展开状态已保留。' } })

  store.retry('s1')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(patches.slice(3)).toEqual([{ a: true }])
  expect(store.state.errors.s1).toBeUndefined()
})
