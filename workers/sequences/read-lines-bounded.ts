import type { OpenFile } from './granted-file.ts'
import { detectTextEncoding, readTextBlocks } from './text-blocks.ts'

export interface TextPiece<Mark> {
  text: string
  /** The file offset of its first byte. */
  position: number
  lineStart: boolean
  /** What its line begins with. A piece without a mark may hold many lines. */
  mark?: Mark | undefined
}

const byteOrderMark = '\uFEFF'

/**
 * The text of a byte range, in pieces of at most a block. A line that begins with one of `marks` comes by itself, and
 * all others are left together: a gigabyte has millions of lines, and few of them matter.
 */
export function* readLinesBounded<const Mark extends string>(
  file: OpenFile,
  { start, end }: { start: number; end: number },
  marks: readonly Mark[],
): Generator<TextPiece<Mark>> {
  const encoding = detectTextEncoding(file)
  const byteLength = (text: string) => (encoding === 'utf-8' ? Buffer.byteLength(text) : text.length * 2)
  let lineStart = true
  let mark: Mark | undefined
  for (const block of readTextBlocks(file, encoding, start, end)) {
    const marked: [number, Mark][] = findMarkedLines(block.text, marks, lineStart)
    let { position } = block
    for (let from = 0, next = 0; from < block.text.length; ) {
      if (lineStart) mark = marked[next]?.[0] === from ? marked[next++]?.[1] : undefined
      const to = (mark ? block.text.indexOf('\n', from) + 1 : marked[next]?.[0]) || block.text.length
      const text = block.text.slice(from, to)
      yield { text: text.startsWith(byteOrderMark) ? text.slice(1) : text, position, lineStart, mark }
      lineStart = text.endsWith('\n')
      if (to < block.text.length) position += byteLength(text)
      from = to
    }
  }
}

function findMarkedLines<Mark extends string>(text: string, marks: readonly Mark[], beginsLine: boolean) {
  const found: [index: number, mark: Mark][] = []
  for (const mark of marks) {
    for (let at = text.indexOf(mark); at >= 0; at = text.indexOf(mark, at + 1)) {
      // Files that were joined keep the byte order mark of each.
      const start = text[at - 1] === byteOrderMark ? at - 1 : at
      if (start === 0 ? beginsLine : text[start - 1] === '\n') found.push([start, mark])
    }
  }
  return found.sort(([a], [b]) => a - b)
}
