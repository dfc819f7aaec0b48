/*
 * Checks through `buildPreviewFile` that an SVG whose `use` elements multiply is shown as text,
 * while a long but flat one stays an image. The second table feeds in megabytes of unfinished
 * markup, on which a pattern that backtracks would run out of time.
 */
import { expect, test } from 'vitest'
import { buildPreviewFile } from './build-preview-file.ts'

const kindOf = (svg: string) => buildPreviewFile('a.svg', Buffer.from(svg)).kind

/** Each group draws the one before it twice. */
function doubled(times: number, link = 'href'): string {
  // Group n draws the first rectangle 2^n times: 256 times for `g8`, over a billion times for
  // `g30`.
  const groups = Array.from(
    { length: times },
    (_, last) => `<g id="g${last + 1}">${`<use ${link}="#g${last}"/>`.repeat(2)}</g>`,
  )
  return `<defs><rect id="g0"/>${groups.join('\n')}</defs>`
}

test.each([
  ['a chart with 50,000 marks', `<path id="g0" d="M0 0h1"/>${'<use x="1" xlink:href="#g0"/>'.repeat(50_000)}`, 'image'],
  ['a few doublings', doubled(8), 'image'],
  ['many doublings', doubled(30), 'text'],
  ['many doublings in the older form', doubled(30, 'xlink:href'), 'text'],
  ['doublings that are commented out', `<!-- ${doubled(30)} -->`, 'image'],
  ['a group that draws itself', `<g id="a"><use href="#a"/><use href="#a"/></g>`, 'image'],
])('an SVG with %s', (_, content, kind) => {
  expect(kindOf(`<svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`)).toBe(kind)
})

test.each(['<use ', '<!--', 'a', '"', ' ', '<a', "<a b='"])('an SVG full of %j holds nothing up', filling => {
  expect(kindOf(`<use ${filling.repeat(3_000_000)}`)).toBe('image')
})
