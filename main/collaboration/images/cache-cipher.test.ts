/*
 * Checks that a sealed record opens only under its own id and that a key file loads only for its
 * own owner, then decrypts a record by hand to pin its byte layout.
 */
import { createDecipheriv } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { base64Sealer } from '../sealer.fixture.ts'
import { CacheCipher } from './cache-cipher.ts'

test('a record is bound to its owner and its id, in the layout that kept caches have', async () => {
  const keyFile = join(await temporaryFolder(), 'key.encrypted')
  const cipher = await CacheCipher.load(keyFile, 'owner', base64Sealer)
  const record = cipher.seal('index', Buffer.from('[]'))
  expect(() => cipher.open('another', record)).toThrow()
  await expect(CacheCipher.load(keyFile, 'another', base64Sealer)).rejects.toThrow()

  const { key } = JSON.parse(await base64Sealer.decrypt(await readFile(keyFile)))
  // The record is taken apart without the cipher's own code: 5 bytes of magic, 12 of nonce, the
  // ciphertext, and 16 of tag. For the two bytes of '[]' that makes 35.
  const decipher = createDecipheriv('aes-256-gcm', Buffer.from(key, 'base64'), record.subarray(5, 17))
  decipher.setAAD(Buffer.from('owner\nindex')).setAuthTag(record.subarray(-16))
  const opened = [record.subarray(0, 5), decipher.update(record.subarray(17, -16)), decipher.final()]
  expect(opened.join('')).toBe('VLCI1[]')
})
