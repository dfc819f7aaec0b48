/*
 * Tests `StagedFiles` on real files, with the sealer of an opened `LocalStorage`. A test stages a
 * file, may replace its bytes on the disk, and reads it back by its id. The cases are lengths
 * around the edges of a piece, a JSON text with its fields in another order, and damage.
 */
import { randomBytes } from 'node:crypto'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { KiB, MiB } from '../../../lib/pure/sizes.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { legacySecrets } from '../../core/storage/legacy/legacy-secrets.fixture.ts'
import { LocalStorage } from '../../core/storage/local-storage.ts'
import { StagedFiles } from './staged-files.ts'

/**
 * Holds the very characters that introduce the data in the stored text, so a reader that took part
 * of a name for them would fail.
 */
const name = '图,"data":".tif'
const type = 'image/tiff'

async function aFolder() {
  const folder = await temporaryFolder()
  const storage = new LocalStorage(folder, legacySecrets)
  await storage.open(() => {})
  const files = new StagedFiles(folder, storage.sealer)
  async function stage(bytes: Uint8Array) {
    const { __vrdFileRef: id } = await files.stage({ name, type, bytes }, { key: 'direct-1' })
    return { id, path: join(folder, id) }
  }
  return { sealer: storage.sealer, files, stage }
}

test('a file of any length is one sealed JSON text, and is read without ever opening that whole', async () => {
  const { sealer, files, stage } = await aFolder()
  const decrypt = vi.spyOn(sealer, 'decrypt')
  // The lengths just below one written piece make the text end around the edge of one read piece.
  const nearEdge = Array.from({ length: 8 }, (_, step) => 768 * KiB - 54 + step * 2)
  // Lengths 1, 2 and 3 end in two, one and no padding characters of base64; 2 MiB + 1 takes three
  // written pieces.
  for (const length of [1, 2, 3, ...nearEdge, 768 * KiB, 2 * MiB + 1]) {
    const bytes = randomBytes(length)
    const { id, path } = await stage(bytes)
    // The last check of each round calls `decrypt` itself, so the count must start again.
    decrypt.mockClear()

    const read = await files.read(id)

    expect(read.name).toBe(name)
    expect(read.type).toBe(type)
    expect(bytes.equals(read.bytes)).toBe(true)
    // `read` turns to `decrypt` only when reading in pieces gives no result.
    expect(decrypt.mock.calls.length).toBe(0)
    const text = JSON.stringify({ name, type, data: bytes.toString('base64') })
    expect((await sealer.decrypt(await readFile(path))) === text).toBe(true)
  }
})

test('a text in another layout still opens', async () => {
  const { sealer, files, stage } = await aFolder()
  const { id, path } = await stage(Buffer.from('x'))
  // `data` comes first here, which the reader in pieces can't take, so the whole text is opened
  // and parsed.
  await writeFile(path, await sealer.encrypt(JSON.stringify({ data: 'Z2Vs', name, type })))

  expect(await files.read(id)).toEqual({ name, type, bytes: Buffer.from('gel') })
})

// 1000 bytes make 1336 characters of base64, so the altered bytes 500 to 509 lie well inside the
// file.
test.for<[string, (sealed: Buffer) => Buffer]>([
  ['altered', sealed => sealed.fill(0, 500, 510)],
  ['cut short', sealed => sealed.subarray(0, -4)],
  ['cut in its header', sealed => sealed.subarray(0, 20)],
])('a file that was %s is refused', async ([, damage]) => {
  const { files, stage } = await aFolder()
  const { id, path } = await stage(randomBytes(1000))
  await writeFile(path, damage(await readFile(path)))

  await expect(files.read(id)).rejects.toMatchObject({ code: 'LOCAL_STORAGE_UNAVAILABLE' })
})
