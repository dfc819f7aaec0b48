/*
 * Checks which notes a search finds and in what order, for English, Chinese and mixed queries.
 */
import { expect, test } from 'vitest'
import { searchNotes } from './search-notes.ts'

const notes = ['The control is DMSO', 'The genome is GRCm39', '对照组是野生型小鼠', 'The control is now PBS'].map(
  (text, id) => ({ id, text, cwd: '/p', writtenAtMs: 0 }),
)

// In 'the GENOME?' the word 'the' is in three notes and gives each 1/3, while 'genome' is in note
// 1 alone and adds 1. Note 1 leads with 4/3, and the tie of 3 and 0 goes to the newer.
test.each([
  ['control', [3, 0]],
  ['the GENOME?', [1, 3, 0]],
  ['哪个是对照', [2]],
  ['grcm39小鼠', [2, 1]],
  ['zebrafish', []],
])('%j finds the notes %j', (query, ids) => {
  expect(searchNotes(notes, query).map(note => note.id)).toEqual(ids)
})
