/*
 * Runs the store on real files with a sealer that only reverses bytes, so that a test can read and
 * forge sealed content by hand. Covered are the order of queued calls and the copy kept of an
 * unreadable file.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import * as v from 'valibot'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { SealedStore, type Sealer } from './sealed-store.ts'

const reversingSealer: Sealer = {
  encrypt: async text => Buffer.from(text).reverse(),
  decrypt: async bytes => Buffer.from(bytes).reverse().toString(),
}

async function aStore() {
  const folder = await temporaryFolder()
  const path = join(folder, 'count.encrypted')
  return { folder, path, store: new SealedStore(path, reversingSealer, v.parser(v.number())) }
}

test('writes land sealed and in the order in which they were asked for', async () => {
  const { path, store } = await aStore()
  expect(await store.read()).toBeUndefined()

  // Nothing is awaited in between: the queue alone makes the read see 34, which lies reversed on
  // the disk as 43.
  const [, , read] = await Promise.all([store.write(12), store.write(34), store.read()])

  expect(read).toBe(34)
  expect(await readFile(path, 'utf8')).toBe('43')
})

// Reversed, the first stays broken JSON, while the second becomes the valid string "text", which
// only the number parser refuses.
test.each([
  ['is no JSON', '{{'],
  ['holds something else', '"txet"'],
])('a file that %s is put aside before it is replaced', async (_, content) => {
  const { folder, path, store } = await aStore()
  await writeFile(path, content)

  await expect(store.read()).rejects.toThrow()
  await store.write(1)
  await store.write(2)

  // One copy for two writes, since the first clears the unreadable mark.
  const copies = (await readdir(folder)).filter(name => !name.endsWith('.encrypted'))
  expect(await Promise.all(copies.map(name => readFile(join(folder, name), 'utf8')))).toEqual([content])
  expect(await store.read()).toBe(2)
})
