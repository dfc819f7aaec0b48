import type { Note } from './memory-store.ts'

const shownNotes = 8

/** The notes that share words with the query. A word that few notes hold counts for more; ties go to the newer. */
export function searchNotes(notes: Note[], query: string): Note[] {
  const scored = notes.toReversed().map(note => ({ note, text: note.text.toLowerCase(), score: 0 }))
  for (const term of new Set(termsOf(query))) {
    const holders = scored.filter(({ text }) => text.includes(term))
    for (const holder of holders) holder.score += 1 / holders.length
  }
  return scored
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, shownNotes)
    .map(({ note }) => note)
}

/** Chinese has no blanks between its words, so it is searched by pairs of characters. */
function termsOf(query: string): string[] {
  const words = query.toLowerCase().match(/\p{Script=Han}+|(?:(?!\p{Script=Han})[\p{L}\p{N}_-])+/gu) ?? []
  return words.flatMap(word => {
    const characters = [...word]
    if (!/\p{Script=Han}/u.test(word) || characters.length === 1) return word
    return characters.slice(1).map((character, index) => characters[index] + character)
  })
}
