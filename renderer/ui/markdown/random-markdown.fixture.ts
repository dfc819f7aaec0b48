import type { Block } from './growing-markdown.ts'

const fragments = [
  ...['\n', '\n', '\n\n', '\n\n', '\r\n', ' ', '    ', '文字。', 'word', '✅', '1️⃣', '[[cite:1]]', '<br>'],
  ...['# ', '##', '- ', '1. ', '> ', '- [x] ', '---', '===', '**', '*', '`', '```', '```r\n', '~~~\n', '$', '$$'],
  ...['|', '||', '| a | b |\n', '|---|---|\n', '[a]', '[a]: /b\n', '[^1]', '[^1]: ', '[c](d.csv)', '[', '"'],
]

/** The states through which a random text passes when it arrives in random pieces. The last is the whole. */
export function randomGrowth(random: () => number): string[] {
  const below = (limit: number) => Math.floor(random() * limit)
  const text = Array.from({ length: 5 + below(60) }, () => fragments[below(fragments.length)]).join('')
  const states: string[] = []
  for (let end = 1; end < text.length; end += 1 + below(12)) states.push(text.slice(0, end))
  return [...states, text]
}

/** Without the line numbers: a block that was parsed in a part of the text counts them from there. */
export function contentOf(blocks: Block[]): string {
  const tokens = blocks.map(block => block.tokens)
  return JSON.stringify(tokens, (key, value) => (key === 'map' ? undefined : value))
}
