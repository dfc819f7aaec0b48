/*
 * Pins down the browser's pure rules with tables of inputs and results: which text becomes an
 * address, a search or a refusal, what a tab may show, and how errors, shortcuts, resume phrases
 * and input events are recognised. Refusals are compared by their sentence, since several checks
 * can refuse the same text and the sentence tells which one did.
 */
import { expect, test } from 'vitest'
import {
  describeNetError,
  findShortcutCommand,
  isBrowsableUrl,
  isResumePhrase,
  normalizeAddress,
  originLabel,
  parseAddressOrSearch,
  sameInputEvent,
} from './index.ts'

const notWeb = '请输入有效的 HTTP 或 HTTPS 网址。'

// Without a scheme, `localhost`, 127.x.x.x and `[::1]` get `http`, and other hosts get `https`.
// `localhost.example.org` isn't local, because the name must end at a port, a slash or the end.
// Port 80 vanishes since it is the default of `http`.
test.each([
  ['localhost:8888/lab', 'http://localhost:8888/lab'],
  ['127.0.0.1:80', 'http://127.0.0.1/'],
  ['[::1]', 'http://[::1]/'],
  [' Example.org:8443/a?b\n', 'https://example.org:8443/a?b'],
  ['localhost.example.org', 'https://localhost.example.org/'],
  ['HTTP://intranet', 'http://intranet/'],
  ['https://[2001:db8::1]', 'https://[2001:db8::1]/'],
  ['https://a.org/draw?smiles=F\\C=C\\F', 'https://a.org/draw?smiles=F%5CC=C%5CF'],
])('%j is the address %s', (text, address) => {
  expect(normalizeAddress(text)).toBe(address)
})

test.each([
  [undefined, '请输入有效的网址。'],
  [`a.org${' '.repeat(8188)}`, '请输入有效的网址。'],
  ['', '请输入网址，不支持直接搜索。'],
  ['a.org/b\u3000c', '请输入网址，不支持直接搜索。'],
  ['a.org\\@b.org', '请输入网址，不支持直接搜索。'],
  ['mailto:a@b.org', '仅支持 HTTP 或 HTTPS 网址。'],
  ['javascript:alert(1)', '仅支持 HTTP 或 HTTPS 网址。'],
  ['intranet', notWeb],
  ['[2001:db8::1]', notWeb],
  ['[broken', notWeb],
  ['https://user@a.org', notWeb],
])('address %# is refused', (text, message) => {
  expect(() => normalizeAddress(text)).toThrow(message)
})

test.each([
  ['  ', undefined],
  ['TP53 突变', 'https://www.bing.com/search?q=TP53+%E7%AA%81%E5%8F%98'],
  ['p.R175H mutation', 'https://www.bing.com/search?q=p.R175H+mutation'],
  ['intranet', 'https://www.bing.com/search?q=intranet'],
  ['example.org?x', 'https://example.org/?x'],
  ['localhost', 'http://localhost/'],
  ['192.168.1.5:8787', 'https://192.168.1.5:8787/'],
  ['例子.xn--fiqs8s/1.2', 'https://xn--fsqu00a.xn--fiqs8s/1.2'],
])('the address bar makes of %j %s', (text, address) => {
  expect(parseAddressOrSearch(text)).toBe(address)
})

// Each of these except `PMID: 23945592` could pass for a host or a scheme. `chr17:7668402-7687538`
// has more digits than a port may have, and `HGNC:11998` is spared from being a host with a port
// by its capitals.
test.each([
  '10.1038/nature12373',
  'doi:10.1038/nature12373',
  'PMID: 23945592',
  'NM_000546.6:c.215C>G',
  'P04637.3',
  'GO:0006915',
  'HGNC:11998',
  'chr17:7668402-7687538',
  'p.R175H',
  'c.215C>G',
  '2.5',
])('the address bar searches for the identifier %s', text => {
  expect(new URL(String(parseAddressOrSearch(text))).searchParams.get('q')).toBe(text)
})

test.each([
  ['a.org\n', '地址或搜索内容无效。'],
  ['字'.repeat(2001), '搜索内容无效或过长。'],
  ['me@host', notWeb],
  ['me:1234567@a.org', '仅支持 HTTP 或 HTTPS 网址。'],
  ['intranet:8787', notWeb],
  ['a.org?x y', '请输入网址，不支持直接搜索。'],
  ['file:///etc/passwd', '仅支持 HTTP 或 HTTPS 网址。'],
])('the address bar refuses input %#, and searches for nothing', (text, message) => {
  expect(() => parseAddressOrSearch(text)).toThrow(message)
})

test('a tab shows only the web and the blank page', () => {
  const shown = ['about:blank', 'HTTPS://a.org', 'https://a.org/#F\\C=C\\F']
  const urls = [...shown, 'a.org', 'file:///a', 'data:text/html,a', 'http://me@a.org', 'http://a.org\\b', 7]
  expect(urls.filter(isBrowsableUrl)).toEqual(shown)
  expect(['https://A.org:443/a?b', 'no address'].map(originLabel)).toEqual(['https://a.org', '未知来源'])
})

test('network errors are told apart by their number', () => {
  expect([-199, -200, -299, -300, -105].map(number => describeNetError(number).code)).toEqual([
    'LOAD_FAILED',
    'CERTIFICATE_ERROR',
    'CERTIFICATE_ERROR',
    'LOAD_FAILED',
    'DNS_FAILED',
  ])
})

test('Shift matters only to W and T', () => {
  expect(['L', 'W', 'T'].map(key => findShortcutCommand(key, true))).toEqual(['address', undefined, 'restore'])
})

// The patterns span the whole trimmed message, so an added 不 or 吗 makes it fail.
test.each([
  ['登录已完成，可以继续网页任务。', true],
  [' 验证好了 允许恢复\n', true],
  ['我已完成网页人工操作，允许继续当前网页任务', true],
  ['登录已完成，不可以继续', false],
  ['登录已完成，可以继续吗', false],
])('%j gives the browser back: %s', (message, expected) => {
  expect(isResumePhrase(message)).toBe(expected)
})

// Places may differ by 1/1024 of a pixel at most. The expected click names no button, so an
// observed one is ignored, but a missing `x` matches only another missing `x`. NaN fails since no
// comparison with it holds.
test.each([
  [{ x: 10 + 1 / 1024, button: 2 }, true],
  [{ x: 10.01 }, false],
  [{ x: undefined }, false],
  [{ x: Number.NaN }, false],
  [{ type: 'mouseUp' }, false],
])('a click that differs by %j is the expected one: %s', (difference, expected) => {
  const click = { type: 'mouseDown', x: 10, y: 20 }
  expect(sameInputEvent(click, { ...click, ...difference })).toBe(expected)
})
