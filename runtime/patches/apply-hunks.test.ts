/*
 * Sends patch bodies through `parsePatch` and `applyHunks` together, so the cases cover the syntax
 * as well as the search for the place. Tables of small cases fix the resulting text and the
 * refusals, one test checks the line numbers of the diff, and the last compares random edits with
 * a result computed independently.
 */
import { expect, test } from 'vitest'
import { seededRandom } from '../../tests/support/random.ts'
import { applyHunks } from './apply-hunks.ts'
import { parsePatch } from './parse-patch.ts'

/**
 * Takes only the body of an update and adds the lines around it. The check of the type also gives
 * TypeScript access to `hunks`.
 */
function update(original: string, body: string) {
  const [edit] = parsePatch(`*** Begin Patch\n*** Update File: f\n${body}\n*** End Patch`)
  if (edit?.type !== 'update') throw new Error('Not an update')
  return applyHunks('f', original, edit.hunks)
}

// In the case with "End of File", `x` stands twice, but the search starts at index 2 - 1 = 1 and
// so finds only the second. An anchor may itself be the first line of context, since the search
// begins at the anchor and not after it.
test.each([
  ['replaces a line', 'a\nb\nc\n', '@@\n a\n-b\n+B', 'a\nB\nc\n'],
  ['needs no "@@" before the first hunk', 'a\nb\n', '-a\n+A\n@@\n-b\n+B', 'A\nB\n'],
  ['ignores line numbers', 'a\nb\n', '@@ -7,1 +7,1 @@ main\n-b\n+B', 'a\nB\n'],
  ['goes to the place after the anchor', 'f:\n x\ng:\n x\n', '@@ g:\n- x\n+ y', 'f:\n x\ng:\n y\n'],
  ['follows nested anchors', 'A\nf\nx\nB\nf\nx\n', '@@ B\n@@ f\n-x\n+y', 'A\nf\nx\nB\nf\ny\n'],
  ['takes an anchor that is repeated as context', 'f:\nx\n', '@@ f:\n f:\n-x\n+y', 'f:\ny\n'],
  ['finds the end of the file', 'x\nx\n', '-x\n+y\n*** End of File', 'x\ny\n'],
  ['appends lines without context', 'a\n', '+b', 'a\nb\n'],
  ['inserts them after an anchor', 'a\nc\n', '@@ a\n+b', 'a\nb\nc\n'],
  ['fills an empty file', '', '+a', 'a\n'],
  ['empties a file', 'a\n', '-a', ''],
  ['takes an empty line for context', 'a\n\nb\n', ' a\n\n-b\n+B', 'a\n\nB\n'],
  ['keeps the blanks of loosely matched context', '\ta \nb\n', ' a\n-b\n+B', '\ta \nB\n'],
  ['prefers the exact line to a loose one', ' a\na\n', '-a\n+A', ' a\nA\n'],
  ['keeps a mark and Windows line ends', '\ufeffid\r\n1\r\n', '-id\n+名\n 1\n+2', '\ufeff名\r\n1\r\n2\r\n'],
  ['keeps mixed line ends', 'a\nb\r\nc\n', '-c\n+C', 'a\nb\r\nC\n'],
  ['keeps a missing last line end', 'a\nb', ' b\n+c', 'a\nb\nc'],
])('%s', (_, original, body, expected) => {
  expect(update(original, body).text).toBe(expected)
})

// Hunks out of order fail because the search never goes back: after `b` at index 1 it continues
// from index 2.
test.each([
  ['lines that are not there', 'a\n', '-b', 'were not found'],
  ['an anchor that is not there', 'a\n', '@@ z\n-a', 'was not found: z'],
  ['hunks out of order', 'a\nb\n', '-b\n@@\n-a', 'were not found'],
  ['lines that stand twice', 's1,0\nx\ns1,0\n', '-s1,0\n+s1,1', 'both at line 1 and at line 3'],
  ['an end of file that is none', 'a\nb\n', '-a\n*** End of File', 'were not found'],
])('refuses %s', (_, original, body, message) => {
  expect(() => update(original, body)).toThrow(message)
})

test('the diff has the true line numbers of both versions', () => {
  // Before the second hunk the new text has four lines (a, a2, a3, b), so the hunk starts at 3 in
  // the old version and at 5 in the new.
  const { diff } = update('a\nb\nc\nd\n', ' a\n+a2\n+a3\n@@\n c\n-d')
  expect(diff).toBe('@@ -1,1 +1,3 @@\n a\n+a2\n+a3\n@@ -3,2 +5,1 @@\n c\n-d')
})

test('random edits give the text they were made from', () => {
  // The fixed seed makes a failure repeatable, while the rounds still differ, as they share one
  // generator.
  const random = seededRandom(5)
  for (let round = 0; round < 200; round++) {
    const lines = Array.from({ length: 30 }, (_, index) => ({ text: `line ${index}`, roll: random() }))
    // A roll below 0.2 deletes the line, one below 0.4 adds a line after it, and the rest stay out
    // of the patch. No hunk has an anchor, so each line must be unique.
    const body = lines.flatMap(({ text, roll }) => {
      if (roll < 0.2) return ['@@', `-${text}`]
      return roll < 0.4 ? ['@@', ` ${text}`, `+after ${text}`] : []
    })
    const expected = lines.flatMap(({ text, roll }) => {
      if (roll < 0.2) return []
      return roll < 0.4 ? [text, `after ${text}`] : [text]
    })
    const original = lines.map(({ text }) => `${text}\n`).join('')
    expect(update(original, body.join('\n')).text).toBe(`${expected.join('\n')}\n`)
  }
})
