/*
 * Checks how sources and failure messages are read from the JSON record of a tool call. Small
 * builders nest the answer as JSON text within the outer JSON, as the parser expects it.
 */
import { expect, test } from 'vitest'
import { parseWebToolResult, webToolErrorMessage } from './web-tool-result.ts'

const aSource = (id: string, url = `https://example.org/${id}`) => ({ source_id: id, title: id, url })
/**
 * The image entry comes first, so the parser has to look for the text entry and can't just take
 * the first one.
 */
const aDetail = (tool: string, success: boolean, answer: unknown) =>
  JSON.stringify({
    tool,
    success,
    result: [{ type: 'inputImage' }, { type: 'inputText', text: JSON.stringify(answer) }],
  })
const aSearch = (...sources: unknown[]) => aDetail('vrd_web_search', true, { sources })

// An empty string stands for an empty list, and undefined for no list at all. The first case fixes
// the order of steps: of a to g the first five are a to e, and b then falls out for its ftp
// address. Filtering before cutting would give acdef.
test.each([
  [
    'the valid ones of the first five',
    aSearch(aSource('a'), aSource('b', 'ftp://b'), ...[...'cdefg'].map(id => aSource(id))),
    'acde',
  ],
  [
    'no address with a space or a login',
    aSearch(aSource('a', 'https://a.org/ b'), aSource('b', 'https://me@b.org'), null),
    '',
  ],
  ['a fetched page', aDetail('vrd_web_fetch', true, { ...aSource('a'), content: '…' }), 'a'],
  ['no page that was empty', aDetail('vrd_web_fetch', true, { ...aSource('a'), content: '' }), ''],
  ['nothing of another tool', aDetail('other', true, { sources: [aSource('a')] }), undefined],
  ['nothing of a failure', aDetail('vrd_web_search', false, { sources: [aSource('a')] }), undefined],
  ['nothing of a record that was cut', aSearch(aSource('a')).slice(0, -5), undefined],
])('the sources are %s', (_case, detail, ids) => {
  expect(
    parseWebToolResult(detail)
      ?.map(({ source_id }) => source_id)
      .join(''),
  ).toBe(ids)
})

test('a snippet that is no text is left out', () => {
  // `toEqual` ignores keys that are undefined, so a source with an undefined snippet equals one
  // without the key.
  expect(parseWebToolResult(aSearch({ ...aSource('a'), snippet: {} }))).toEqual([aSource('a')])
})

// A failure without a result still gets the general message, and so does a code that is merely a
// name plain objects inherit.
test.each([
  [aDetail('vrd_web_fetch', false, { code: 'WEB_INPUT_INVALID' }), '搜索词或网页地址无效。'],
  [aDetail('vrd_web_search', false, { code: 'constructor' }), '联网搜索未完成，请稍后再试。'],
  ['{"tool":"vrd_web_search","success":false}', '联网搜索未完成，请稍后再试。'],
  [aDetail('other', false, {}), undefined],
  [aSearch(), undefined],
])('failure %# is told as %s', (detail, message) => {
  expect(webToolErrorMessage(detail)).toBe(message)
})
