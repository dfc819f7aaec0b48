import type { Token } from 'markdown-it'
import { type ParsedText, type ParseOptions, parseMarkdown } from './parser.ts'

/** A top-level piece of the text: a paragraph, a list, a table. */
export interface Block {
  /** Where its first line begins. */
  start: number
  source: string
  /** The same array for as long as the block looks the same. */
  tokens: Token[]
}

/**
 * Parses a text that changes near its end. A change reaches back at most into the block before the one it is made in
 * (a line that began as a heading may turn out to continue the paragraph above), so earlier blocks are parsed once.
 */
export class GrowingMarkdown {
  private text = ''
  private blocks: Block[] = []
  private hasDefinitions = false

  constructor(private readonly options: Pick<ParseOptions, 'formulas'>) {}

  update(rawText: string, growing: boolean): Block[] {
    const text = rawText.includes('\r') ? rawText.replace(/\r\n?/g, '\n') : rawText
    const kept = this.countUnaffected(text)
    this.text = text
    this.parseFrom(kept, growing)
    if (this.hasDefinitions && !growing && kept > 0) this.parseFrom(0, growing)
    return this.blocks
  }

  private countUnaffected(text: string): number {
    const unchanged = commonPrefixLength(this.text, text)
    return Math.max(0, this.blocks.findLastIndex(({ start }) => start < unchanged) - 1)
  }

  private parseFrom(kept: number, growing: boolean): void {
    const offset = kept > 0 ? (this.blocks[kept]?.start ?? 0) : 0
    const rest = this.text.slice(offset)
    const parsed = parseMarkdown(rest, { ...this.options, growing })
    this.hasDefinitions ||= parsed.hasDefinitions

    const known = new Map(this.blocks.slice(kept).map(({ source, tokens }) => [source, tokens]))
    const found = splitIntoBlocks(parsed, rest).map(({ start, source, tokens }) => {
      const mayDiffer = source === '' || (this.hasDefinitions && source.includes('['))
      return { start: offset + start, source, tokens: mayDiffer ? tokens : (known.get(source) ?? tokens) }
    })
    this.blocks = [...this.blocks.slice(0, kept), ...found]
  }
}

/** The list of footnotes comes last and has no source. */
function splitIntoBlocks({ tokens }: ParsedText, text: string): Block[] {
  const lineStarts = [0, ...Array.from(text.matchAll(/\n/g), ({ index }) => index + 1)]
  const blocks: Block[] = []
  let depth = 0
  for (const token of tokens) {
    // A footnote that is defined within another leaves ends without a start behind.
    if (depth === 0 && token.nesting === -1) continue
    if (depth === 0) {
      const [start = text.length, end = text.length] = token.map?.map(line => lineStarts[line]) ?? []
      blocks.push({ start, source: text.slice(start, end), tokens: [] })
    }
    blocks.at(-1)?.tokens.push(token)
    depth += token.nesting
  }
  return blocks
}

/** Compares slices, which the engine does many times faster than a loop compares characters. */
function commonPrefixLength(before: string, after: string): number {
  const limit = Math.min(before.length, after.length)
  let length = 0
  for (let step = 2 ** 16; step >= 1; step /= 4) {
    while (length + step <= limit && before.slice(length, length + step) === after.slice(length, length + step)) {
      length += step
    }
  }
  return length
}
