/*
 * Checks how stickers are matched to the shipped pictures, how recent expressions are merged, how
 * emoji are searched and how the sticker catalogue is refreshed. The catalogue tests run against a
 * faked messenger page whose answers they supply.
 */
import { expect, test } from 'vitest'
import { aReply } from '../../base/page.fixture.ts'
import { aMessengerPage } from '../messenger-page.fixture.ts'
import { listedEmoji } from './picker/picker-lists.ts'
import { mergeRecentExpressions } from './recent-expressions.ts'
import { refreshStickerCatalog } from './sticker-catalog.ts'
import { officialStickerPack, resolveSticker, stickerPart } from './sticker-pack.ts'

/**
 * Has the form that the catalogue accepts: 64 hexadecimal digits in quotes. A `W/` before it makes
 * it a weak tag.
 */
const tag = `"${'a'.repeat(64)}"`
const [received, yes, nice] = officialStickerPack.stickers

test.for<[object, boolean]>([
  [{ asset_digest: `sha256:${yes?.sha256}` }, true],
  [{ asset_digest: `sha256:${nice?.sha256}` }, false],
  [{ unavailable: true }, false],
  [{ pack_id: 'another' }, false],
])('a sticker part with %o is drawn: %s', ([fields, isDrawn]) => {
  // `toBe` asks for the very object from the pack, not an equal copy.
  expect(resolveSticker({ ...stickerPart('vl.pimbud.yes'), ...fields })).toBe(isDrawn ? yes : undefined)
})

test('what was sent comes first among the recent expressions, and the oldest leave', () => {
  // With 🙏 the record is already full at 24, so three new entries push out the last three old
  // ones, 20 to 22, while 🙏 just moves up.
  const old = Array.from({ length: 23 }, (_, index) => `old ${index}`)
  expect(mergeRecentExpressions([...old, '🙏'], '👍 🙏', ['one', 'two'])).toEqual([
    'two',
    'one',
    '👍',
    '🙏',
    ...old.slice(0, 20),
  ])
})

test('a search looks through every category', () => {
  expect(listedEmoji({ search: '开心', category: '最近', recent: [] }).map(({ emoji }) => emoji)).toEqual(['😀', '🥰'])
})

test('only active stickers with our own picture are available, and a foreign tag is neither sent nor kept', async () => {
  // The first has another digest and the third isn't active, which leaves `yes`.
  const stickers = [{ ...received, sha256: 'other' }, yes, { ...nice, status: 'retired' }]
  const { fake } = await aMessengerPage(() => aReply({ ...officialStickerPack, stickers }, { etag: `W/${tag}` }))

  const catalog = await refreshStickerCatalog(1, { at: 0, etag: `W/${tag}`, ids: [] })

  expect(catalog).toEqual({ at: Date.now(), ids: ['vl.pimbud.yes'] })
  expect(await refreshStickerCatalog(1, catalog)).toBeUndefined()
  // The second refresh finds the catalogue fresh, so a single request went out, without a tag.
  expect(fake.asked('vrd:business-request').map(({ ifNoneMatch }) => ifNoneMatch)).toEqual([undefined])
})

test('an unchanged catalogue is renewed, and that of another pack is ignored', async () => {
  await aMessengerPage(({ ifNoneMatch }) =>
    ifNoneMatch ? aReply('', { status: 304 }) : aReply({ ...officialStickerPack, pack_version: 2 }),
  )
  expect(await refreshStickerCatalog(1, { at: 0, etag: tag, ids: ['a'] })).toEqual({
    at: Date.now(),
    etag: tag,
    ids: ['a'],
  })
  // With nothing stored there is no tag to send, so the page answers with version 2 of the pack.
  expect(await refreshStickerCatalog(1, undefined)).toBeUndefined()
})
