/*
 * A table of headers and expected names takes `attachmentFileName` through the choice of
 * parameter, the fallback, the replaced characters, the device names and the byte limit.
 */
import { expect, test } from 'vitest'
import { attachmentFileName } from './attachment-file-name.ts'

// The long rows count UTF-8 bytes against the limit of 220. `a` and 54 emoji of 4 bytes make 217,
// and one more would make 221. 72 characters of 3 bytes and `.pdf` make exactly 220. In the last
// row the cut leaves `nul` with only spaces after it, so the device name shows up only once these
// are trimmed.
test.each([
  [`attachment; filename="plain.txt"; filename*=UTF-8''%E5%9F%BA%E5%9B%A0.gb`, '基因.gb'],
  ['attachment; filename="a; b.txt"', 'a; b.txt'],
  ['attachment; filename=bare.txt; size=1', 'bare.txt'],
  [null, 'fall_back'],
  [`attachment; filename*=UTF-8''%E5`, 'fall_back'],
  [`attachment; filename*=UTF-8''..%2F..%5Cetc%00%3A`, '.._.._etc__'],
  ['attachment; filename=" report. . "', 'report'],
  ['attachment; filename=".."', 'attachment'],
  ['attachment; filename="Com1.txt"', '_Com1.txt'],
  ['attachment; filename="console.txt"', 'console.txt'],
  [`attachment; filename="a${'🧬'.repeat(60)}"`, `a${'🧬'.repeat(54)}`],
  [`attachment; filename="${'名'.repeat(80)}.pdf"`, `${'名'.repeat(72)}.pdf`],
  [`attachment; filename="附1. ${'名'.repeat(80)}"`, `附1. ${'名'.repeat(71)}`],
  [`attachment; filename="nul${' '.repeat(300)}x"`, '_nul'],
])('%s is saved as %s', (disposition, name) => {
  // The fallback has a slash so that the rows expecting `fall_back` also prove that it's cleaned
  // like a name from the header.
  expect(attachmentFileName(disposition, 'fall/back')).toBe(name)
})
