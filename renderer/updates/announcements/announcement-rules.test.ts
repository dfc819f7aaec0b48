/*
 * Checks that a link opens only if its kind is `url`, it uses https and an allowed host is
 * followed directly by a slash; subdomains and longer names don't count.
 */
import { expect, test } from 'vitest'
import { findOpenableLink } from './announcement-rules.ts'

test.each([
  ['url', 'https://virelo.example/news', true],
  ['deep_link', 'https://virelo.example/news', false],
  ['url', 'http://virelo.example/news', false],
  ['url', 'https://news.virelo.example/', false],
  ['url', 'https://virelo.example.evil.test/', false],
  ['url', 'https://virelo.example@evil.test/', false],
] as const)('a %s to %s opens: %s', (kind, value, opens) => {
  expect(findOpenableLink({ kind, value }, ['virelo.example'])).toBe(opens ? value : undefined)
})
