/*
 * Checks the coordination of image uploads through a scripted runtime and a fake cache. One group
 * follows a granted upload until it is given back; the other changes the surroundings after the
 * turn has started and expects a refusal before the cache is asked.
 */
import { expect, test, vi } from 'vitest'
import { aRunningTurn } from '../scripted-connection.fixture.ts'

const image_files = { enabled: true, credential_mode: 'independent' } as const

async function anUploadingTurn() {
  const cache = { handle: vi.fn(async () => ({ status: 'lease' })), releaseRuntime: vi.fn() }
  const setting = await aRunningTurn({ imageReferences: cache as never })
  const { runtime, world, threadId } = setting
  world.settings = { image_files }
  // Uses the running turn unless a case names another, so undefined from a case without turnId
  // falls back to the valid id.
  const acquire = (turnId = setting.turnId) =>
    runtime.ask('imageReference/coordinate', {
      threadId,
      request: { operation: 'acquire', turnId, image: { bytes: 9 } },
    })
  return { ...setting, cache, acquire }
}

test.each(['its turn ends', 'its runtime dies'])('an upload is granted, and given back when %s', async end => {
  const { runtime, threadId, cache, acquire } = await anUploadingTurn()
  expect(await acquire()).toEqual({ result: { result: { status: 'lease' } } })
  if (end === 'its turn ends') runtime.endTurn(threadId)
  else runtime.client.crash()
  // The key starts with an id made anew for each runtime, so only the thread part can be
  // predicted.
  expect(cache.releaseRuntime).toHaveBeenCalledWith(expect.stringContaining(threadId))
})

test.each([
  ['another turn', { turnId: 'earlier' }, 'IMAGE_REF_STALE'],
  ['another account', { accountKey: 'bob' }, 'IMAGE_REF_STALE'],
  ['another key', { settings: { image_files, apiKey: 'newer' } }, 'IMAGE_REF_DISABLED'],
  ['a provider without files', { settings: {} }, 'IMAGE_REF_DISABLED'],
])('a request for %s never reaches the cache', async (_, change: object & { turnId?: string }, message) => {
  const { world, cache, acquire } = await anUploadingTurn()
  // Applied once the runtime is running with its original settings, so the request meets a
  // difference between then and now.
  Object.assign(world, change)
  expect(await acquire(change.turnId)).toEqual({ error: { code: -32000, message } })
  expect(cache.handle).not.toHaveBeenCalled()
})
