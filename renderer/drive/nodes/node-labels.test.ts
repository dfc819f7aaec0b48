/*
 * Checks how byte counts are worded, and which icon and preselected name part a node gets.
 */
import { expect, test } from 'vitest'
import { baseNameLength, driveNodeIcon, formatCompactBytes } from './node-labels.ts'

// The unit is chosen before rounding, so 1,048,575 stays in KB and rounds up to 1024.
test.each([
  [1023, '1023 B'],
  [1536, '2 KB'],
  [1_048_575, '1024 KB'],
  [1_048_576, '1.00 MB'],
  [1024 ** 4, '1024.00 GB'],
])('%i bytes read %s', (bytes, text) => {
  expect(formatCompactBytes(bytes)).toBe(text)
})

// Only a file's last ending is left out; a leading or trailing dot makes none.
test.each([
  ['file', 'reads.tar.gz', 'FileArchive', 'reads.tar'],
  ['file', 'REPORT.PDF', 'FileType2', 'REPORT'],
  ['file', 'csv', 'FileText', 'csv'],
  ['file', '.env', 'FileText', '.env'],
  ['file', 'draft.', 'FileText', 'draft.'],
  ['folder', 'photos.png', 'Folder', 'photos.png'],
] as const)('the %s %s has the icon %s, and renaming selects %s', (kind, name, icon, selected) => {
  expect(driveNodeIcon({ kind, name })).toEqual(icon)
  expect(name.slice(0, baseNameLength({ kind, name }))).toEqual(selected)
})
