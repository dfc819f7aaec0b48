/*
 * Checks that a second sealer made on the same folder picks up the first one's key, and that bytes
 * from the real storage are turned away.
 */
import { expect, test } from 'vitest'
import { createDevelopmentSealer } from './development-sealer.ts'
import { aProfile } from './profile.fixture.ts'

test('a development profile reads its own data after a restart, and never real data', async () => {
  const profile = await aProfile()
  const sealed = await createDevelopmentSealer(profile.root).encrypt('text')
  const real = await (await profile.start()).sealer.encrypt('text')

  const restarted = createDevelopmentSealer(profile.root)

  expect(await restarted.decrypt(sealed)).toBe('text')
  await expect(restarted.decrypt(real)).rejects.toThrow('Not development profile ciphertext')
})

test('a bad development key is refused, not replaced', async () => {
  const profile = await aProfile()
  // The file exists with five bytes, so the exclusive write leaves it and the size check refuses
  // it.
  await profile.put('development-storage.key', 'short')

  expect(() => createDevelopmentSealer(profile.root)).toThrow('Invalid development storage key')
})
