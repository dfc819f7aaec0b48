import type { StateCore, Token } from 'markdown-it'

interface Footnotes {
  /** In the order of their first marks. */
  list?: { label: string; count: number }[]
}

/**
 * Moves the footnotes to the text's end. The package's own rule copies all tokens for each of them, and so holds the
 * window for minutes when a text has thousands.
 */
export function gatherFootnotes(state: StateCore): void {
  const footnotes = state.env.footnotes as Footnotes | undefined
  if (!footnotes) return
  const notes = new Map<string, Token[]>()
  const tokens: Token[] = []
  let label = ''
  let note: Token[] = []
  let place = tokens
  for (const token of state.tokens) {
    if (token.type === 'footnote_reference_open') {
      label = String(token.meta?.label)
      note = []
      place = note
    } else if (token.type === 'footnote_reference_close') {
      notes.set(label, note)
      place = tokens
    } else place.push(token)
  }
  state.tokens = tokens
  if (!footnotes.list) return

  const add = (type: string, nesting: -1 | 0 | 1, meta: Token['meta'] = null) => {
    tokens.push(Object.assign(new state.Token(type, '', nesting), { meta }))
  }
  add('footnote_block_open', 1)
  for (const [id, { label, count }] of footnotes.list.entries()) {
    add('footnote_open', 1, { id, label })
    const note = notes.get(label) ?? []
    // The ways back stand in the note's last line.
    const end = note.at(-1)?.type === 'paragraph_close' ? note.pop() : undefined
    for (const token of note) tokens.push(token)
    for (let subId = 0; subId < count; subId++) add('footnote_anchor', 0, { id, subId, label })
    if (end) tokens.push(end)
    add('footnote_close', -1)
  }
  add('footnote_block_close', -1)
}
