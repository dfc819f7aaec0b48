import { expect, test } from 'vitest'
import { externalLink } from './links.ts'

const longest = 'https://example.org/'.padEnd(6000, 'a')

test.each([
  [' HTTPS://Example.org/a b?q=基因', 'https://example.org/a%20b?q=%E5%9F%BA%E5%9B%A0'],
  [longest, longest],
])('link %# opens in its normal form', (text, link) => {
  expect(externalLink(text)).toBe(link)
})

test.each([
  [`${longest}a`, '无效的链接。'],
  ['example.org', '无效的链接。'],
  [['https://example.org'], '无效的链接。'],
  ['mailto:ada@example.org', '不支持的链接。'],
  ['file:///etc/passwd', '不支持的链接。'],
  ['https://bank.example@example.org', '不支持的链接。'],
  ['https://:secret@example.org', '不支持的链接。'],
])('link %# is refused', (text, message) => {
  expect(() => externalLink(text)).toThrow(message)
})
