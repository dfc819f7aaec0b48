/*
 * Renders Markdown to static markup and compares fragments of it, covering block structure, text
 * that must not become live HTML or a script link, and the caller's own drawing of links and
 * pictures.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { Markdown } from './markdown.tsx'

test.each([
  ['nested blocks', '3. *a*\n   - `b`', '<ol start="3"><li><em>a</em><ul><li><code>b</code></li></ul></li></ol>'],
  ['an aligned column', '| n |\n|--:|\n| 1 |', '<td style="text-align:right">1</td>'],
  ['HTML as text', '<img src=x onerror=alert(1)>', '<p>&lt;img src=x onerror=alert(1)&gt;</p>'],
  ['a script address as text', '[a](javascript:alert(1))', '<p>[a](javascript:alert(1))</p>'],
  ['only the description of a picture', '![gel](https://example.org/gel.png)', '<p>gel</p>'],
])('draws %s', (_case, text, markup) => {
  expect(renderToStaticMarkup(<Markdown text={text} />)).toContain(markup)
})

// The link callback returns its children bare and the image callback returns null, so only the
// bold text is left in the paragraph.
test('lets the caller draw links and pictures', () => {
  const view = (
    <Markdown text="[**a**](https://example.org)![b](c.png)" link={(_href, text) => text} image={() => null} />
  )
  expect(renderToStaticMarkup(view)).toContain('<p><strong>a</strong></p>')
})
