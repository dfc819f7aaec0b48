/*
 * Checks that latest and internal get pages of their own, while beta ends up on the stable one.
 */
import { expect, test } from 'vitest'
import { downloadPageUrl } from './download-page.ts'

test.each([
  ['beta', '?channel=stable'],
  ['latest', '?channel=latest'],
  ['internal', 'vltest/'],
])('the download page of the channel %s', (channel, page) => {
  expect(downloadPageUrl('https://example.org', channel)).toBe(`https://example.org/updates/vrd/${page}`)
})
