/*
 * Runs one table of names and contents through both builders. The lenient one must return the
 * listed fields, and the strict one must give the kind in the last column or throw the error code
 * that stands there.
 */
import { expect, test } from 'vitest'
import { buildPreviewFile, buildStrictPreviewFile } from './build-preview-file.ts'

/**
 * `latin1` turns each character up to `\xff` into one byte, so the table can spell out byte order
 * marks.
 */
const bytesOf = (text: string) => Buffer.from(text, 'latin1')

test.each([
  ['a.txt', 'GIF89a', { kind: 'image', dataURL: 'data:image/gif;base64,R0lGODlh' }, 'image'],
  ['a.txt', '%PDF-', { kind: 'pdf', text: '' }, 'pdf'],
  ['a.svg', '<svg/>', { kind: 'image' }, 'text'],
  ['a.png', '', { kind: 'text', text: '', size: 0 }, 'text'],
  ['A.CSV', '\xef\xbb\xbf1,2', { kind: 'csv', text: '1,2' }, 'csv'],
  ['a.wav', 'RIFF\0\0\0\0WAVE', { kind: 'audio' }, 'PREVIEW_LIMIT'],
  ['a.txt', '\xff\xfea\0', { kind: 'text', text: 'a' }, 'PREVIEW_LIMIT'],
  ['a.txt', '\xfe\xff\0a', { kind: 'text', text: 'a' }, 'PREVIEW_LIMIT'],
  ['a.txt', '\xd1\xf9', { kind: 'binary', text: '' }, 'PREVIEW_FORMAT'],
])('%s holding %j', (name, content, preview, strict) => {
  const buildStrictly = () => buildStrictPreviewFile(name, bytesOf(content))
  expect(buildPreviewFile(name, bytesOf(content))).toMatchObject(preview)
  if (strict.startsWith('PREVIEW')) expect(buildStrictly).toThrow(expect.objectContaining({ code: strict }))
  else expect(buildStrictly().kind).toBe(strict)
})
