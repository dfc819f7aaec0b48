/*
 * Follows attachments and images from a message's parts to what is displayed, with real files in
 * temporary folders. The cases share one idea: a path in a message counts only if it leads to a
 * copy in the given folder, and a file is judged by its content and kind rather than by its name.
 * Whatever fails stays visible as text, as unavailable or as an image without data.
 */
import { randomUUID } from 'node:crypto'
import { rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MiB } from '../../../lib/pure/sizes.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { attachmentAvailability, attachmentCopyPath, attachmentMarker } from './attachment-copies.ts'
import { previewAttachmentCopy } from './attachment-preview.ts'
import { userMessageImages } from './message-images.ts'
import { parseUserContent } from './user-content.ts'

const id = randomUUID()
const textParts = (...texts: string[]) => texts.map(text => ({ type: 'text', text }))

/**
 * The path comes from the code under test, so the file lies where the previews look for it.
 */
async function aCopy(root: string, name: string, content: string) {
  const reference = { id: randomUUID(), name, kind: 'file' } as const
  const path = attachmentCopyPath(root, reference)
  await writeFile(path, content)
  return { reference, path }
}

// After the sound row come a foreign folder, an extension that doesn't fit the name, a name with a
// separator and a file name without an id.
test.each([
  ['样本 "A".CSV', `/copies/${id}.csv`, true],
  ['a.csv', `/elsewhere/${id}.csv`, false],
  ['a.csv', `/copies/${id}.json`, false],
  ['../a.csv', `/copies/${id}.csv`, false],
  ['a.csv', '/copies/a.csv', false],
])('a marker of %s at %s is an attachment: %s', (name, path, isAttachment) => {
  const marker = attachmentMarker(name, path)
  expect(parseUserContent(textParts('看看', marker), '/copies')).toEqual(
    isAttachment
      ? { text: '看看', attachments: [{ id, name, kind: 'file' }] }
      : { text: `看看\n${marker}`, attachments: [] },
  )
})

test('markers beyond the eighth stay text, and our own record wins over all', () => {
  const parts = textParts(...Array(10).fill(attachmentMarker('a.csv', `/copies/${id}.csv`)))
  const { text, attachments } = parseUserContent(parts, '/copies')
  // Ten markers make eight attachments, and the remaining two stay as two lines of text.
  expect(text.split('\n').length).toBe(2)
  expect(attachments.length).toBe(8)
  expect(parseUserContent(parts, '/copies', { text: '原文', attachments: [] }).text).toBe('原文')
})

test('a copy that has become a link is neither available nor shown', async () => {
  const root = await temporaryFolder()
  const sound = await aCopy(root, 'a.csv', 'x,y')
  const linked = await aCopy(root, 'b.csv', '')
  await rm(linked.path)
  // The target is a usable copy in the same folder, so only being a link can be the reason for the
  // refusal.
  await symlink(sound.path, linked.path)

  expect(await attachmentAvailability([sound.reference, linked.reference], root)).toMatchObject([
    { size: 3, unavailable: false },
    { unavailable: true },
  ])
  expect(await previewAttachmentCopy(root, sound.reference)).toMatchObject({
    kind: 'csv',
    text: 'x,y',
    editable: false,
  })
  await expect(previewAttachmentCopy(root, linked.reference)).rejects.toMatchObject({ code: 'ATTACHMENT_UNAVAILABLE' })
})

test('an Office file is shown as a PDF, with the size and version of the original', async () => {
  const root = await temporaryFolder()
  const { reference } = await aCopy(root, '方案.docx', 'zip')
  const convertOffice = async () => Buffer.from('%PDF-1.7')

  // Without a converter an Office file has no fallback to its raw bytes.
  await expect(previewAttachmentCopy(root, reference)).rejects.toMatchObject({ code: 'OFFICE_UNAVAILABLE' })
  const preview = await previewAttachmentCopy(root, reference, { convertOffice })
  // Size 3 and the hash belong to the stored text zip, not to the longer PDF that the converter
  // returned.
  expect(preview).toMatchObject({ kind: 'pdf', format: 'DOCX', size: 3, version: sha256Hex('zip') })
})

test('an image is read only from our own folder, and its bytes say what it is', async () => {
  const root = await temporaryFolder()
  // The name says PNG while the bytes start as a GIF; the data URL must follow the bytes.
  const own = await aCopy(root, 'a.png', 'GIF89a')
  const foreign = await aCopy(await temporaryFolder(), 'b.png', 'GIF89a')
  // The record beside the copy has the same id and supplies the name to display.
  await writeFile(join(root, `${own.reference.id}.json`), JSON.stringify({ name: '凝胶.png' }))
  const parts = [own, foreign].map(({ path }) => ({ type: 'localImage', path }))

  const [first, second] = await userMessageImages(parts, root)
  expect(first).toMatchObject({ name: '凝胶.png', dataURL: `data:image/gif;base64,${btoa('GIF89a')}` })
  // The foreign file exists and holds an image, but it is listed under its file name only.
  expect(second).toEqual({ id: `${foreign.reference.id}.png`, name: `${foreign.reference.id}.png` })
})

test('images beyond the budget of a message stay listed without data', async () => {
  // The fill repeats the GIF signature, so the data is recognised as an image at full size.
  const url = `data:image/gif;base64,${Buffer.alloc(20 * MiB, 'GIF89a').toString('base64')}`
  const images = await userMessageImages(Array(3).fill({ type: 'image', url }), '/copies')
  // Two images of 20 MiB fit into the shared budget, and the third no longer does.
  expect(images.map(image => 'dataURL' in image)).toEqual([true, true, false])
})
