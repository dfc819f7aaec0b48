import { execFileSync } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import sharp from 'sharp'
import { pack } from 'tar-stream'
import { expect, onTestFinished, test, vi } from 'vitest'
import { sampleFiles } from '../../../../tests/support/services/messenger.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { outcomeOf } from '../../../answers.fixture.ts'
import type { UploadedFile } from '../../../http/body.ts'
import { aMessenger, formWith, pathOf } from '../../messenger.fixture.ts'
import { findOnPath } from './find-on-path.ts'
import { findOfficeProgram } from './office-pdf.ts'

const file = (name: string, bytes: Uint8Array | string, type = ''): UploadedFile => ({
  name,
  type,
  bytes: Buffer.from(bytes),
})

async function aPreviewer() {
  const { services, ann, bob, direct } = await aMessenger()
  const pathFor = async (sent: UploadedFile) =>
    (await ann.call(`POST ${pathOf(direct)}/files`, formWith(sent))).message.preview_path
  const preview = async (sent: UploadedFile) => bob.request(`GET ${await pathFor(sent)}`)
  return { services, pathFor, preview, listing: async (sent: UploadedFile) => bob.call(`GET ${await pathFor(sent)}`) }
}

async function aTar(): Promise<Buffer> {
  const archive = pack()
  archive.entry({ name: '数据/', type: 'directory' })
  archive.entry({ name: '数据/a.csv' }, 'x'.repeat(100_000))
  archive.entry({ name: '../外面', type: 'symlink', linkname: '/etc' })
  archive.finalize()
  const chunks: Buffer[] = []
  for await (const chunk of archive) chunks.push(chunk as Buffer)
  return Buffer.concat(chunks)
}

test('a GIF and a camera’s dim TIFF become pictures that the window can show', async () => {
  const { preview } = await aPreviewer()
  const gif = await sharp(sampleFiles.gelPicture('', 1, [1920, 100]).bytes)
    .gif()
    .toBuffer()
  const drawn = async (sent: UploadedFile) => sharp(await (await preview(sent)).arrayBuffer())
  expect(await (await drawn(file('a.GIF', gif))).metadata()).toMatchObject({ format: 'webp', width: 960, height: 50 })
  expect((await (await drawn(sampleFiles.microscopeTiff())).stats()).channels[0]?.max).toBeGreaterThan(240)
})

test('every kind of tar is listed, with the names that leave the folder marked', async () => {
  const [{ listing }, input] = await Promise.all([aPreviewer(), aTar()])
  const packed: Record<string, Buffer> = { tar: input, tgz: gzipSync(input) }
  for (const [extension, program] of Object.entries({ 'tar.bz2': 'bzip2', txz: 'xz' })) {
    if (findOnPath(program)) packed[extension] = execFileSync(program, { input })
  }
  for (const [extension, bytes] of Object.entries(packed)) {
    expect(await listing(file(`a.${extension}`, bytes)), extension).toMatchObject({
      total_entries: 3,
      entries: [
        { path: '数据/', kind: 'directory', size_bytes: null },
        { path: '数据/a.csv', kind: 'file', size_bytes: 100_000, unsafe_path: false },
        { path: '../外面', kind: 'symlink', unsafe_path: true },
      ],
    })
  }
  expect((await listing(file('reads.fastq.gz', gzipSync('ACGT')))).entries).toMatchObject([
    { path: 'reads.fastq', size_bytes: 4 },
  ])
})

test('a zip is listed past unsafe names, and a long listing is cut', async () => {
  const { listing } = await aPreviewer()
  const many = Object.fromEntries(Array.from({ length: 2100 }, (_, index) => [`${index}.txt`, '']))
  const cut = await listing(sampleFiles.zip('a.zip', { '..\\a': '', 'C:/b': '', '说明.txt': '示例', ...many }))
  expect(cut).toMatchObject({ archive_format: 'zip', truncated: true, scanned_entries: 2000 })
  expect(cut).not.toHaveProperty('total_entries')
  expect(cut.entries.slice(0, 3)).toMatchObject([
    { unsafe_path: true },
    { unsafe_path: true },
    { path: '说明.txt', size_bytes: 6 },
  ])
})

test('a damaged file is refused with a sentence, and a kind without a preview has no path', async () => {
  const { preview, pathFor } = await aPreviewer()
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>'
  const damaged = ['png', 'tif', 'zip', 'tar', 'tgz', 'gz', ...(findOnPath('xz') ? ['tar.xz', 'xz'] : [])].map(
    extension => file(`a.${extension}`, '坏'.repeat(400)),
  )
  for (const sent of [...damaged, file('b.png', drawing), file('b.tgz', gzipSync(await aTar()).subarray(0, 150))]) {
    expect(await outcomeOf(preview(sent)), sent.name).toBe('422 PREVIEW_FAILED')
  }
  for (const name of ['a.psd', 'a.jp2', 'a.pdf']) expect(await pathFor(file(name, '…'))).toBeUndefined()
})

test('a file whose program isn’t installed has no preview path', async () => {
  vi.stubEnv('PATH', await temporaryFolder())
  onTestFinished(() => void vi.unstubAllEnvs())
  const { pathFor } = await aPreviewer()
  for (const name of ['a.docx', 'a.tar.xz']) expect(await pathFor(file(name, '…'))).toBeUndefined()
})

test('an Office file is converted without the network and without sight of the services’ data', async ({ skip }) => {
  const programs = join(await temporaryFolder(), 'program')
  await mkdir(programs)
  // Stands in for the converter: it runs the document, as a hostile one might make the real one do.
  await writeFile(join(programs, 'soffice'), '#!/bin/sh\nbash document.docx > document.pdf; true', { mode: 0o755 })
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  if (!findOfficeProgram()) skip('There is no bubblewrap')

  const { services, preview } = await aPreviewer()
  const attack = `echo ran; ls ${services.dataFolder}/run-id; : >/dev/tcp/127.0.0.1/${new URL(services.origin).port} && echo online`
  expect(execFileSync('bash', ['-c', attack], { encoding: 'utf8' })).toMatch(/run-id\nonline/)
  expect(await (await preview(file('报告.docx', attack))).text()).toBe('ran\n')
  const link = file('链接.docx', `ln -sf ${services.dataFolder}/run-id document.pdf`)
  expect(await outcomeOf(preview(link))).toBe('422 PREVIEW_FAILED')
})
