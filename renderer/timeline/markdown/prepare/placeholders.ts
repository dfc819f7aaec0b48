/** Holds pieces of a text aside while the rest is rewritten. */
export class Placeholders {
  private readonly prefix: string
  private readonly held: string[] = []

  /** The prefix gets more colons than any look-alike in the text has, so no text can pass for a placeholder. */
  constructor(name: 'vir-code' | 'vir-link' | 'vir-sound', text: string) {
    let colons = 1
    for (const [, run = ''] of text.matchAll(new RegExp(`⟦${name}(:+)`, 'g'))) colons = Math.max(colons, run.length + 1)
    this.prefix = `⟦${name}${':'.repeat(colons)}`
  }

  readonly hold = (piece: string): string => `${this.prefix}${this.held.push(piece) - 1}⟧`

  /** A piece may contain the placeholders of earlier ones. */
  restore(text: string, rewritePiece = (piece: string) => piece): string {
    const [first = '', ...rest] = text.split(this.prefix)
    const restored = rest.map(part => {
      const end = part.indexOf('⟧')
      const piece = this.held[Number(part.slice(0, end))]
      return piece === undefined
        ? this.prefix + part
        : this.restore(rewritePiece(piece), rewritePiece) + part.slice(end + 1)
    })
    return first + restored.join('')
  }
}
