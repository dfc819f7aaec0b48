import { expect, test } from 'vitest'
import { isPrivateIPv4, isSafeWebLink, normalizeWebLink, parseLocalFileLink, resolveMessageFileLink } from './index.ts'

test.each([
  'https://user:secret@example.org/',
  'https://example.org:8443/',
  'http://localhost./',
  'http://printer.local/',
  'http://192.168.1.1/',
  'http://0x7f.1/',
  'http://100.64.0.1/',
  'http://[::1]/',
  'http://[fe80::1]/',
  'http://[::ffff:127.0.0.1]/',
  'javascript:alert(1)',
  'data:text/html,a',
  'mailto:a@example.org',
  '//example.org',
  '/.//example.org',
  '/\\example.org',
  '/\t/example.org',
  'report.md',
  ' ',
])('%j is no safe link', link => {
  expect(isSafeWebLink(link)).toBeUndefined()
})

test.each([
  ['#methods', { href: '#methods' }],
  ['/a/../library?q=1#x', { href: '/library?q=1#x' }],
  ['http://172.32.0.1/a?b#c', { href: 'http://172.32.0.1/a?b#c', target: '_blank', rel: 'noopener noreferrer' }],
])('%s is a safe link', (link, attributes) => {
  expect(isSafeWebLink(link)).toEqual(attributes)
})

test('only a whole web address is normalised', () => {
  expect([' HTTPS://Example.org ', '/library', '#a'].map(normalizeWebLink)).toEqual([
    'https://example.org/',
    undefined,
    undefined,
  ])
})

test('an impossible address is private, and three groups are no address', () => {
  expect(['8.8.8.256', '10.0.0'].map(isPrivateIPv4)).toEqual([true, false])
})

test.each([
  ['./reports/summary.md:12:3', 'reports/summary.md'],
  ['summary.md:12', 'summary.md'],
  ['file:///C:/data/a%20b.csv', 'C:/data/a b.csv'],
  ['file://localhost/data/a.csv#L3', '/data/a.csv'],
  ['C:%5Cdata%5Ca.csv', 'C:/data/a.csv'],
  ['file://server/share/a.csv', undefined],
  ['\\\\server\\share', undefined],
  ['/.//server/share', undefined],
  ['a/%2e%2e/b', undefined],
  ['a%00.csv', undefined],
  ['a%.csv', undefined],
  ['a.csv?raw', undefined],
  ['mailto:a@example.org', undefined],
  ['tel:110', undefined],
  ['#methods', undefined],
  ['./', undefined],
])('the local file of %s is %s', (link, path) => {
  expect(parseLocalFileLink(link)).toBe(path)
})

test.each([
  ['gel.png', 'notes/day-1.md', 'notes/gel.png'],
  ['gel.png', 'day-1.md', 'gel.png'],
  ['/project/gel.png', 'notes/day-1.md', 'gel.png'],
  ['/elsewhere/gel.png', 'notes/day-1.md', undefined],
  ['../gel.png', 'notes/day-1.md', undefined],
])('%s in %s leads to %s', (link, file, path) => {
  expect(resolveMessageFileLink(link, file, '/project')).toBe(path)
})
