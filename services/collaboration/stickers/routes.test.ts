/*
 * Compares the served sticker catalogue with the digests that the window ships, and checks that a
 * repeated request with the known tag gets 304.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { base } from '../addresses.ts'
import { aMessenger } from '../messenger.fixture.ts'

test('the catalogue has the digests that the window knows, and isn’t sent again to who has it', async () => {
  const { services, ann } = await aMessenger()
  // The path is relative, so the tests must run from the folder that holds renderer.
  const known: Record<string, { sha256: string }> = JSON.parse(
    readFileSync('renderer/collaboration/stickers/digests.json', 'utf8'),
  )
  const { stickers } = await ann.call('GET /sticker-packs')
  expect(stickers).toHaveLength(16)
  for (const { sticker_id, sha256 } of stickers)
    expect(sha256).toBe(known[`${sticker_id.split('.').at(-1)}.webp`]?.sha256)

  const headers = { 'if-none-match': (await ann.request('GET /sticker-packs')).headers.get('etag') ?? '' }
  expect((await services.request(`GET ${base}/sticker-packs`, { token: ann.token, headers })).status).toBe(304)
})
