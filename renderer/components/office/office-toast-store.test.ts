/*
 * Checks when the Office toast is visible, by playing pushed phases and closings into a store with
 * a fake desktop.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { OfficeToastStore } from './office-toast-store.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

describe('the Office toast', () => {
  // Each story runs left to right: "close" is the user's click, any other word is a pushed phase.
  // In the third row the closed toast returns because the work ended in an error.
  test.each([
    ['downloading close downloading installing checking', false],
    ['checking close downloading', false],
    ['downloading close installing error', true],
    ['error close error', false],
    ['error close downloading', true],
    ['downloading ready', false],
  ])('after "%s" is shown: %s', (story, shown) => {
    const fake = new FakeDesktop()
    const store = new OfficeToastStore(fake.desktop)
    store.start()
    for (const step of story.split(' ')) {
      if (step === 'close') store.close()
      else fake.push('vrd:office-component-state', { phase: step as 'error', message: step })
    }
    expect(store.shown).toBe(shown)
  })

  test('prefers a push to the answer that it overtook', async () => {
    const fake = new FakeDesktop().answer('vrd:office-component', () => ({
      phase: 'downloading' as const,
      message: '',
    }))
    const store = new OfficeToastStore(fake.desktop)
    store.start()
    // Pushed before the pending answer can resolve.
    fake.push('vrd:office-component-state', { phase: 'ready', message: '' })
    // Lets the late answer arrive; had it been followed, its downloading phase would show the
    // toast.
    await vi.runAllTimersAsync()
    expect(store.shown).toBe(false)
  })
})
