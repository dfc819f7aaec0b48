import { codeSpan, fencedBlock } from './code-masking.ts'
import { prepareAgentMarkdown } from './prepare-agent-markdown.ts'

const paragraphBreak = '\n\n'
const formula = /\$\$[\s\S]*?(?:\$\$|$)/
// An empty line that one of the others encloses is passed over with it. A table has none: one would end it.
const breakOrEnclosure = new RegExp([fencedBlock, codeSpan, formula, /\n\n/].map(({ source }) => source).join('|'), 'g')

/** Prepares a growing text piece by piece: what lies before its last empty line isn't prepared again until the end. */
export class StreamedPreparation {
  private settled = ''
  private preparedSettled = ''

  update(text: string, streaming: boolean): string {
    // A few repairs reach across empty lines, so only a pass over the whole is exact.
    if (!streaming) return prepareAgentMarkdown(text)
    if (!text.startsWith(this.settled)) {
      this.settled = ''
      this.preparedSettled = ''
    }

    const rest = text.slice(this.settled.length)
    const lastBreak = [...rest.matchAll(breakOrEnclosure)].findLast(([found]) => found === paragraphBreak)
    if (lastBreak) {
      this.settled = text.slice(0, this.settled.length + lastBreak.index + paragraphBreak.length)
      this.preparedSettled += prepareAgentMarkdown(rest.slice(0, lastBreak.index)) + paragraphBreak
    }
    return this.preparedSettled + prepareAgentMarkdown(text.slice(this.settled.length), { streaming })
  }
}
