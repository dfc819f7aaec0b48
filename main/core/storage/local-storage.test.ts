/*
 * Exercises the storage on folders on disk, from its sealed form through the handling of the key
 * to damaged files. The damage tests share one path: seal something under a good key, spoil one
 * thing, take the folder's contents, start, and compare. The spoiling comes before the snapshot,
 * so a difference can come only from the start itself.
 */
import { createDecipheriv, randomBytes } from 'node:crypto'
import { chmod, mkdir, rename, rm, stat, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { legacyBytes } from './legacy/legacy-secrets.fixture.ts'
import { aProfile, keyFile, unreadableKey } from './profile.fixture.ts'

const settings = 'app-settings/a/settings.encrypted'

describe('the sealer', () => {
  test('writes the form that stored files have: magic, IV, tag, ciphertext, with the magic authenticated', async () => {
    const profile = await aProfile()
    const { sealer } = await profile.start()

    const sealed = Buffer.from(await sealer.encrypt('基因'))

    // Opens the bytes with Node's own cipher, so a change of form that seals and unseals
    // consistently still fails here. The magic takes bytes 0 to 8, the IV 12 bytes from 9, the tag
    // 16 from 21, and the ciphertext the rest from 37.
    const decipher = createDecipheriv('aes-256-gcm', await profile.get(keyFile), sealed.subarray(9, 21))
    decipher.setAAD(Buffer.from('VRDLOCAL1')).setAuthTag(sealed.subarray(21, 37))
    expect(sealed.toString('ascii', 0, 9)).toBe('VRDLOCAL1')
    expect(Buffer.concat([decipher.update(sealed.subarray(37)), decipher.final()]).toString()).toBe('基因')
    // Equal texts must not give equal bytes, since GCM can't bear the same IV twice under one key.
    expect(await sealer.encrypt('基因')).not.toEqual(sealed)
    expect(await sealer.decrypt(await sealer.encrypt(''))).toBe('')
  })

  test('notices any altered or missing byte', async () => {
    const { sealer } = await (await aProfile()).start()
    const sealed = await sealer.encrypt('text')

    // Starts behind the magic, because bytes without a whole magic go to the legacy reader and
    // fail in another way. With four bytes of text the length is 9 + 12 + 16 + 4 = 41, so 32
    // positions are tried. The first cut leaves the magic alone.
    for (let index = 9; index < sealed.length; index++) {
      const altered = sealed.map((byte, at) => (at === index ? byte ^ 1 : byte))
      await expect(sealer.decrypt(altered)).rejects.toMatchObject(unreadableKey)
      await expect(sealer.decrypt(sealed.subarray(0, index))).rejects.toMatchObject(unreadableKey)
    }
  })

  test('waits through a failed opening, and answers after the one that succeeds', async () => {
    const profile = await aProfile()
    await profile.put(keyFile, 'too short')
    const storage = profile.newProcess()
    // Called before any opening, so it waits on the vault's promise. A failed opening must leave
    // that promise pending: if it were rejected, this call could not be answered by the later
    // success.
    const waiting = storage.sealer.encrypt('early')

    await expect(storage.open(profile.report)).rejects.toMatchObject(unreadableKey)
    await profile.put(keyFile, randomBytes(32))
    await storage.open(profile.report)

    expect(await storage.sealer.decrypt(await waiting)).toBe('early')
  })

  test('is stopped for good before the opening, and not at all after it', async () => {
    const profile = await aProfile()
    const closed = profile.newProcess()
    const open = await profile.start()
    const waiting = closed.sealer.encrypt('early')

    // The first storage has no vault yet, so its waiting call is rejected. The second one is open,
    // where a stop does nothing and the last writes still go through.
    closed.stop()
    open.stop()

    await expect(waiting).rejects.toThrow('本地数据恢复已停止，原数据仍保留。')
    await expect(closed.open(profile.report)).rejects.toThrow('本地数据恢复已停止。')
    expect(await open.sealer.decrypt(await open.sealer.encrypt('last words'))).toBe('last words')
  })
})

describe('the key', () => {
  test('is made once, even by two openings at a time, and kept private', async () => {
    const profile = await aProfile()
    // Both starts find no key and race to create it. The loser has to take over the winner's key,
    // or neither could read what the other seals.
    const [first, second] = await Promise.all([profile.start(), profile.start()])
    // Loosens both modes, so that the next start has to tighten them again on a file and a folder
    // that it did not make.
    await chmod(join(profile.root, keyFile), 0o644)
    await chmod(join(profile.root, 'local-secrets'), 0o755)

    const third = await profile.start()

    const sealed = await first.sealer.encrypt('text')
    expect(await second.sealer.decrypt(sealed)).toBe('text')
    expect(await third.sealer.decrypt(sealed)).toBe('text')
    // No temporary sibling of the key may remain, not even from the start that lost the race.
    expect(Object.keys(await folderContents(profile.root))).toEqual([keyFile])
    expect((await stat(join(profile.root, keyFile))).mode & 0o777).toBe(0o600)
    expect((await stat(join(profile.root, 'local-secrets'))).mode & 0o777).toBe(0o700)
    expect(profile.progress).toEqual([
      { phase: 'checking', completed: 0, total: null },
      { phase: 'ready', completed: 0, total: 0 },
    ])
  })

  type Profile = Awaited<ReturnType<typeof aProfile>>
  // The link leads to the true content, so the link itself is the one reason to refuse it.
  const replaceByLink = async ({ root }: Profile, path: string) => {
    await rename(join(root, path), join(root, 'elsewhere'))
    await symlink(join(root, 'elsewhere'), join(root, path))
  }

  test.each<[string, (profile: Profile) => Promise<unknown>]>([
    ['too short', profile => profile.put(keyFile, randomBytes(31))],
    ['too long', profile => profile.put(keyFile, randomBytes(33))],
    ['another one', profile => profile.put(keyFile, randomBytes(32))],
    ['gone', ({ root }) => rm(join(root, keyFile))],
    ['a folder', ({ root }) => rm(join(root, keyFile)).then(() => mkdir(join(root, keyFile)))],
    ['a link', profile => replaceByLink(profile, keyFile)],
    ['behind a link', profile => replaceByLink(profile, 'local-secrets')],
  ])('that is %s stops the opening, and no file changes', async (_, damage) => {
    const profile = await aProfile()
    // Something sealed has to exist: in an empty profile a missing key is simply made, and the
    // case 'gone' would pass the start.
    await profile.seal(settings)
    // It comes first in the list: sealed with a wrong key, it would vouch for that key at the next try.
    await profile.put('account.encrypted', legacyBytes('token'))
    await damage(profile)
    const before = await folderContents(profile.root)

    await expect(profile.start()).rejects.toMatchObject(unreadableKey)

    expect(await folderContents(profile.root)).toEqual(before)
  })

  test('is not made anew while data that the start never opens is sealed with the lost one', async () => {
    const profile = await aProfile()
    // The start does not list this file, so looking at the start's own files would not show that a
    // key has been lost.
    await profile.seal('telemetry/a/queue.encrypted')
    await rm(join(profile.root, keyFile))

    await expect(profile.start()).rejects.toMatchObject(unreadableKey)
  })
})

describe('a damaged file', () => {
  // A cut file keeps its magic and fails to unseal. An empty or zeroed one has no magic, goes to
  // the legacy reader and fails there; it counts as damaged only because another file has proven
  // the key. In the last two cases that other file is outside the start's list, so the search has
  // to go on to all files.
  test.each([
    ['is cut short', (bytes: Buffer) => bytes.subarray(0, -1), settings],
    ['is empty', () => '', settings],
    ['is all zeros', (bytes: Buffer) => Buffer.alloc(bytes.length), settings],
    ['is the only one that the start opens', (bytes: Buffer) => bytes.subarray(0, 20), 'telemetry/queue.encrypted'],
    ['is the only one that the start opens, and empty', () => '', 'telemetry/queue.encrypted'],
  ])('that %s is reported and left alone when another one opens', async (_, damage, soundFile) => {
    const profile = await aProfile()
    await profile.seal('account.encrypted', soundFile)
    await profile.put('account.encrypted', damage(await profile.get('account.encrypted')))
    const before = await folderContents(profile.root)

    await profile.start()

    expect(profile.logged()).toEqual([{ event: 'local-storage-file-damaged', file: 'account.encrypted' }])
    // A damaged file is neither sealed anew nor backed up, so the folder stays byte for byte the
    // same.
    expect(await folderContents(profile.root)).toEqual(before)
  })
})
