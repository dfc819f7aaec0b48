import type { RuntimeItem } from '../../common/runtime/index.ts'
import { KiB } from '../../lib/pure/sizes.ts'
import { OutputBuffer } from '../commands/output-buffer.ts'

/**
 * What the user and the agent said to each other after a time. Tool results stay out: they are where secret answers
 * lie, and where a web page could dictate what is remembered.
 */
export function transcriptOf(items: Iterable<RuntimeItem>, afterMs: number): string {
  const transcript = new OutputBuffer(32 * KiB, 64 * KiB)
  for (const item of items) {
    const speech = timeOf(item) > afterMs ? speechOf(item) : undefined
    if (speech) transcript.add(`${speech}\n\n`)
  }
  return transcript.text().trim()
}

function speechOf(item: RuntimeItem): string | undefined {
  if (item.type === 'agentMessage') return item.phase === 'commentary' ? undefined : `Assistant: ${item.text}`
  if (item.type !== 'userMessage') return undefined
  return `Scientist: ${item.content.map(part => (part.type === 'text' ? part.text : '[picture]')).join('\n')}`
}

/** The id tells when it was said. A copied thread keeps the ids, so copying doesn't make old talk new. */
const timeOf = ({ id }: RuntimeItem) => Number.parseInt(id.slice(0, 8) + id.slice(9, 13), 16)
