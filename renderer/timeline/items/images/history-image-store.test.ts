/*
 * Drives the store with fake timers and a scripted `load`, so that its retries and timeouts can be
 * checked to the millisecond. Starting the store makes the first attempt at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { InspectedImage } from '../../../../common/conversation/index.ts'
import { HistoryImageStore, type LoadImage } from './history-image-store.ts'

const image: InspectedImage = { name: 'a.png', path: '', kind: 'image', text: '', size: 1, dataURL: 'data:image/png,' }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function aStore(load: LoadImage, decode = async () => {}) {
  const store = new HistoryImageStore({ load, decode })
  return { store, end: store.start() }
}

// The attempts fall at 0, 500 and 2000 ms. The first is rejected, the second brings an address
// that isn't image data, and the third falls back to the mock's standing answer.
test('a picture that comes at the third attempt stands after two seconds, and there is no fourth', async () => {
  const load = vi.fn<LoadImage>().mockResolvedValue(image)
  load.mockRejectedValueOnce(new Error('not yet')).mockResolvedValueOnce({ ...image, dataURL: 'https://example.org' })
  const { store } = aStore(load)
  await vi.advanceTimersByTimeAsync(1999)
  expect(store.state.image).toBeUndefined()
  await vi.advanceTimersByTimeAsync(1)
  expect(store.state.image).toBe(image)

  // All three attempts are used up, so discarding fails at once instead of waiting for another.
  store.discard()
  expect(store.state).toEqual({ image: undefined, failed: true })
})

test.each([
  ['never comes', () => new Promise<never>(() => {}), undefined],
  ["can't be decoded", async () => image, () => Promise.reject(new Error('broken'))],
])('a picture that %s fails', async (_case, load, decode) => {
  const { store } = aStore(load, decode)
  // Three timeouts of 10,000 ms and the pauses of 500 and 1500 ms make 32,000.
  await vi.advanceTimersByTimeAsync(32_000)
  expect(store.state).toEqual({ image: undefined, failed: true })
})

test('a view that has gone asks no more', async () => {
  const load = vi.fn<LoadImage>().mockRejectedValue(new Error('not yet'))
  aStore(load).end()
  await vi.runAllTimersAsync()
  expect(load).toHaveBeenCalledOnce()
})
