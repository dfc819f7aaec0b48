/*
 * Renders agent text to static markup and checks the links, icons and citations in it, with the
 * citation switch left alone and with it turned on.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test, vi } from 'vitest'
import { AgentMarkdown } from './agent-markdown.tsx'
import { citationsEnabled } from './citations/citations-enabled.ts'

// The spy keeps the real function working, so its own answer holds unless a test overrides it.
vi.mock('./citations/citations-enabled.ts', { spy: true })

const citations = [{ title: 'DESeq2', url: 'https://example.org/deseq2' }, { title: 'edgeR' }]

// An expected string only has to occur somewhere in the markup, while a pattern has to match.
test.each([
  ['a file link', '[报告](reports/summary.md:12)', 'title="在文件中打开：reports/summary.md"'],
  ['a mail link as text', '[信](mailto:a@example.org)', '<p>信</p>'],
  ['an icon inside bold text', '**✅ 完成**', /<strong><svg[^>]*chat-md-icon.*<\/svg> 完成<\/strong>/],
  ['an unknown marker as it is', '⟦icon:constructor⟧', '<p>⟦icon:constructor⟧</p>'],
  ['a keycap in code as a badge, and a pictograph as it is', '`1️⃣✅`', />1<\/text><\/svg>✅<\/code>/],
  ['no citation', '研究表明[[cite:1]]。', '<p>研究表明。</p></div>'],
  ['nothing of a malformed citation beside a marker', '⟦cite:3⟧ cite: ours', '<p>  ours</p>'],
  ['the same word without a marker', 'cite: ours', '<p>cite: ours</p>'],
])('draws %s', (_case, text, markup) => {
  expect(renderToStaticMarkup(<AgentMarkdown text={text} citations={citations} onFile={() => {}} />)).toMatch(markup)
})

test('with citations switched on, each use has its own anchor and each source is listed once', () => {
  // The override serves a single call, which the one render below uses up.
  vi.mocked(citationsEnabled).mockReturnValueOnce(true)
  const text = 'a[[cite:2]]\n\nb[[cite:1]][[cite:2]][[cite:3]]'
  const markup = renderToStaticMarkup(<AgentMarkdown text={text} citations={citations} />)
  const anchors = [...markup.matchAll(/ id="chat-citation-\w+-([^"]+)"/g)].map(([, anchor]) => anchor)
  // The uses come in text order, the second one of source 2 as `ref-2-2`. Source 3 has no record
  // and leaves no anchor. The list follows first use, so 2 stands before 1.
  expect(anchors).toEqual(['ref-2', 'ref-1', 'ref-2-2', 'source-2', 'source-1'])
})
