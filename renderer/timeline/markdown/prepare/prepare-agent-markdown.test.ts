/*
 * Runs whole texts through the preparation, so each expected result reflects all passes together
 * and not one repair alone. The tables cover what is mended, what has to stay untouched and what
 * is closed during streaming. The last two tests cover the piecewise preparation: its agreement
 * with a single pass, and its running time.
 */
import { expect, test } from 'vitest'
import { prepareAgentMarkdown } from './prepare-agent-markdown.ts'
import { StreamedPreparation } from './streamed-preparation.ts'

// In the case with a three-cell delimiter row, the two-cell head sets the width: "|1|2|3|" is cut
// to two cells, "|[ ]|4|5|" joins its box to the 4, and the shorter "|6|" stays as written.
test.each([
  ['##结论', '## 结论'],
  ['a<BR />b\r\nc', 'a\nb\nc'],
  ['名称 | 值 ||', '| 名称 | 值 |'],
  ['**标题 |** 和 ** |**', '**标题** 和 '],
  ['| a | b || c | d |', '| a | b |\n| c | d |'],
  ['| a | b || **c** | d |', '| a | b |\n| **c** | d |'],
  ['||口|质控|完成 ||口|比对|未做||', '| ☐ 质控 | 完成 |\n| ☐ 比对 | 未做 |'],
  ['|口|质控|完成', '| ☐ 质控 | 完成 |'],
  ['Title---', 'Title\n\n---'],
  ['---Next', '---\n\nNext'],
  ['## 结果| a | b | |---|---|', '## 结果\n\n| a | b |\n|---|---|'],
  ['如下：\n| a | b |\n|', '如下：\n\n| a | b |\n'],
  ['|a|b|\n|---|---|---|\n|1|2|3|\n|[ ]|4|5|\n|6|', '|a|b|\n| --- | --- |\n| 1 | 2 |\n| ☐ 4 | 5 |\n|6|'],
  ['||b|c|\n|-|-|-|\n|x<br>y|a---b|1|\n|2||3|', '||b|c|\n|-|-|-|\n| x&#10;y | a---b | 1 |\n| 2 |  | 3 |'],
  ['|a|b|\n|:-:|-:|\n|x<br>y||', '|a|b|\n|:-:|-:|\n| x&#10;y |  |'],
  ['🔴 高 🟢 低', '🔴 高 \n\n🟢 低'],
  ['第一句。”\n第二句', '第一句。”\n\n第二句'],
  ['a\n <<<VIR_DONE>>> \nb<<<VIR_X>>>', 'a\n\nb'],
  ['完成✅ ⚠️ 1️⃣ [[digit:12]]', '完成⟦icon:check⟧ ⟦icon:warn⟧ ⟦digit:1⟧ ⟦digit:12⟧'],
  ['`1️⃣ [[digit:2]] [[digit:12]]`', '`① ② 12`'],
  ['a[[cite: 3 ]][[cite:  ]]见[[cite:1', 'a⟦cite:3⟧见'],
  ['a[', 'a'],
])('%j becomes %j', (text, prepared) => {
  expect(prepareAgentMarkdown(text)).toBe(prepared)
})

// These look like damage but aren't: pipes in formulas, escaped pipes, gaps in alignments, code,
// addresses, and text that resembles a placeholder. A new repair that is too greedy should show up
// here.
test.each([
  '#######x',
  '----',
  'ATG---CC',
  '$$\n|x| = ||v||_2 + \\sqrt{|a|}\n$$ $||w||^2 + |b|$',
  'end.\n第二句',
  '- 第一句。\n第二句',
  '| **a** | **b** |',
  '| a | | |',
  '| a | b | \n|---|---|',
  '| \\|log2FC\\| | p |\n|---|---|\n| \\|1\\| | 2 |',
  '- a\n  | a | b |\n  |---|---|\n  | 1 | 2 |',
  '[标签](files/a||b(1)|📄.md) https://example.org/a---b',
  '`✅ a||b|` ⟦vir-code:0⟧ [a](b) ⟦vir-link:0⟧ ⟦vir-link::0⟧',
  '`a ```b``` c`',
  '```sh\n#✅ $& a||b|\n<<<VIR_DONE>>>\n```',
  '````md\n```\n#✅\n```\n````',
  '~~~\n#✅\n~~~',
  '```r\nx',
])('%j stays as it is', text => {
  expect(prepareAgentMarkdown(text)).toBe(text)
})

// The first text also stands in the table above, where it stays open: only streaming closes it.
test.each([
  ['```r\nx', '```r\nx\n```'],
  ['a `b', 'a `b`'],
  ['$$x', '$$x\n$$'],
])('while it streams, %j becomes %j', (text, prepared) => {
  expect(prepareAgentMarkdown(text, { streaming: true })).toBe(prepared)
})

test('a growing text is not cut at an empty line in code or a formula', () => {
  // The empty lines inside the fence and the formula must not count as breaks, and the dollars in
  // the code span must not open a formula.
  const text = '##一\n\n```sh\n\n#a✅\n```\n\n`$$`\n\n$$\n\nx\n$$\n\n##二'
  const preparation = new StreamedPreparation()
  // One object sees every prefix, so its settled part builds up as it would in a real stream.
  for (let end = 1; end < text.length; end++) preparation.update(text.slice(0, end), true)
  expect(preparation.update(text, true)).toBe(prepareAgentMarkdown(text))
  // This text doesn't begin with the settled part, so the preparation has to start over and keep
  // nothing of the old result.
  expect(preparation.update('##另一个', true)).toBe('## 另一个')
})

// At this length a quadratic pattern takes many minutes, and the test's time limit ends it.
test.each(['|', '[', '](', '`', '$', '-', '*', ' ', '\n', '|a', '| ', '`a`', '[[cite:', '\n~~~', '\n|-|\n||'])(
  'a million characters of %j are prepared in linear time',
  unit => {
    // Division by the unit's length keeps each run at about 500,000 characters, whatever the unit.
    // The text holds two runs.
    const run = unit.repeat(500_000 / unit.length)
    const prepared = new StreamedPreparation().update(`✅<<<VIR_A>>>\n|口|a|${run}a|b|c${run}`, true)
    expect(prepared).toMatch(/^⟦icon:check⟧/)
  },
)
