/*
 * Renders whole texts to static markup and looks for fragments of it, first through `Markdown` and
 * then through `MessageBody`. Effects do not run in such a render, so formulas are expected as
 * their source.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { Markdown } from './markdown.tsx'
import { MessageBody } from './message-body.tsx'

test('a text of several runs keeps all its blocks, in order', () => {
  // With 50 blocks to a run, 120 paragraphs need more than one, and a block lost or swapped where
  // two runs meet would show in the list.
  const numbers = Array.from({ length: 120 }, (_, number) => `<p>${number}</p>`)
  const markup = renderToStaticMarkup(<Markdown text={[...numbers.keys()].join('\n\n')} />)
  expect(markup.match(/<p>.*?<\/p>/g)).toEqual(numbers)
})

test.each([
  ['nested blocks', '3. *a*\n   - `b`', '<ol start="3"><li><em>a</em><ul><li><code>b</code></li></ul></li></ol>'],
  ['an aligned column', '| n |\n|--:|\n| 1 |', '<td style="text-align:right">1</td>'],
  ['HTML as text', '<img src=x onerror=alert(1)>', '<p>&lt;img src=x onerror=alert(1)&gt;</p>'],
  ['a script address as text', '[a](javascript:alert(1))', '<p>[a](javascript:alert(1))</p>'],
  ['no address of data', '[a](data:image/png;base64,AA)![b](data:image/svg+xml,AA)', '<p>ab</p>'],
  ['only the description of a picture', '![gel](https://example.org/gel.png)', '<p>gel</p>'],
  ['a task', '- [x] 质控', '<input type="checkbox" disabled="" checked=""/>质控'],
  ['an address without a scheme', '见 www.example.org/a.', 'href="http://www.example.org/a"'],
  ['a file name as text', 'README.md www.', '<p>README.md www.</p>'],
  ['a footnote', 'a[^n]\n\n[^n]: b', '<li data-anchor="footnote-1"><p>b<a'],
  ['a formula in a line', 'a $x_1 * y_1 *$', 'a <span class="vrd-formula">x_1 * y_1 *</span>'],
  ['a formula as a block', 'a\n$$\nx\n\n- y\n$$\nb', '<div class="vrd-formula">x\n\n- y</div><p>b</p>'],
  ['prices as text', 'from $5 to $6, or \\$7', '<p>from $5 to $6, or $7</p>'],
])('draws %s', (_case, text, markup) => {
  // In the row with prices, the text between the first two dollar signs is "5 to " and a digit
  // follows, so it stays text. The next sign finds just an escaped partner and stays text too.
  expect(renderToStaticMarkup(<Markdown text={text} formulas />)).toContain(markup)
})

test('emphasis that is nested without end keeps its words, in a tree that can be laid out', () => {
  const markup = renderToStaticMarkup(<Markdown text={`${'*a '.repeat(5000)}${'b* '.repeat(5000)}c`} />)
  // Emphasis beyond the depth limit loses its tags, while its words go into the innermost element
  // still open.
  expect(markup.match(/<em>/g)?.length).toBeLessThan(200)
  expect(markup.match(/\b[ab]\b/g)).toHaveLength(10_000)
  // A start and its end are dropped at the same depth. If they were not, "c" would land inside
  // some emphasis.
  expect(markup).toContain('</em> c</p>')
})

test('lets the caller draw links and pictures', () => {
  // The given functions replace the plain ones by name, and the rest stay. Here the link returns
  // just its children, so the bold text remains without an anchor.
  const view = (
    <Markdown
      text="[**a**](https://example.org)![b](c.png)"
      drawing={{ link: (_href, text) => text, image: () => null }}
    />
  )
  expect(renderToStaticMarkup(view)).toContain('<p><strong>a</strong></p>')
})

// The second column is the handler for files: the same file address becomes plain words without
// it.
test.each([
  ['[a](file:///data/a.csv)', () => {}, 'title="在文件中打开：/data/a.csv"'],
  ['[a](file:///data/a.csv)', undefined, '<p>a</p>'],
  ['[a](/library)', undefined, '<p>a</p>'],
  ['[a](http://localhost/)', () => {}, '<p>a</p>'],
  ['[a](https://example.org)', () => {}, '<a href="https://example.org/" target="_blank" rel="noopener noreferrer">'],
  ['$a$', undefined, '<p>$a$</p>'],
])('a message draws %s', (text, onFile, markup) => {
  expect(renderToStaticMarkup(<MessageBody text={text} isMarkdown onFile={onFile} />)).toContain(markup)
})
