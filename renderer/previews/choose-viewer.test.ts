/*
 * Pins down how kind, name, size and a missing sequence decide the viewer, with rows on both sides
 * of the size limit and names in either case.
 */
import { expect, test } from 'vitest'
import type { PreviewKind } from '../../common/files/index.ts'
import { chooseViewer, type Viewer } from './choose-viewer.ts'

const mebibyte = 2 ** 20

test.each<[string, PreviewKind, number, Viewer]>([
  ['counts.csv', 'csv', mebibyte, 'table'],
  ['counts.csv', 'csv', mebibyte + 1, 'largeText'],
  ['NOTES.MD', 'text', 1, 'markdown'],
  ['notes.md', 'text', 2 * mebibyte, 'largeText'],
  ['1ABC.PDB', 'text', 2 * mebibyte, 'structure'],
  ['1abc.pdb', 'binary', 1, 'binary'],
  ['no-grant.fasta', 'sequence', 1, 'text'],
])('%s of kind %s and %i bytes: %s', (name, kind, size, viewer) => {
  // No `sequence` is passed, so the kind of that name ends as text.
  expect(chooseViewer({ name, path: name, kind, size, text: '' })).toBe(viewer)
})
