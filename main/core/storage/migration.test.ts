/*
 * Follows files in the legacy form through a start: they are decrypted by the secret store, sealed
 * with the local key, backed up and only then replaced. The failing cases break that chain at one
 * step each and check that the original or the newer bytes are still there. The last group holds
 * the secret store's answer back and moves the clock by hand, to see how a read that is still
 * running relates to later openings and to a stop.
 */
import { stat, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { legacyBytes } from './legacy/legacy-secrets.fixture.ts'
import { aProfile, keyFile, unreadableKey } from './profile.fixture.ts'

const account = 'account.encrypted'
const backupOf = (path: string) => `secure-storage-legacy-backup/${path}`

async function aLegacyProfile() {
  const profile = await aProfile()
  await profile.put(account, legacyBytes('token'))
  return profile
}

test('what the start needs is backed up and sealed anew; the rest is read when it is asked for', async () => {
  const profile = await aLegacyProfile()
  const state = 'divur-accounts/a/desktop-state.encrypted'
  await profile.put(state, legacyBytes('sessions'))
  // Not among the files that the start lists, so it keeps its legacy form until someone reads it.
  await profile.put('telemetry/queue.encrypted', legacyBytes('events'))

  const { sealer } = await profile.start()

  // Drops the first report, 'checking'. Each file is reported before and after its turn, so the
  // count goes 0, 1, 1, 2, and the total of 2 leaves the telemetry file out.
  expect(profile.progress.slice(1)).toEqual([
    { phase: 'restoring', group: 'account', completed: 0, total: 2 },
    { phase: 'restoring', group: 'account', completed: 1, total: 2 },
    { phase: 'restoring', group: 'sessions', completed: 1, total: 2 },
    { phase: 'restoring', group: 'sessions', completed: 2, total: 2 },
    { phase: 'ready', completed: 2, total: 2 },
  ])
  expect(await sealer.decrypt(await profile.get(state))).toBe('sessions')
  expect(await profile.get(backupOf(state))).toEqual(legacyBytes('sessions'))
  expect((await stat(join(profile.root, backupOf(state)))).mode & 0o777).toBe(0o600)
  // One call for each migrated file. The telemetry file adds a third when the sealer meets bytes
  // without the magic.
  expect(profile.secrets.decrypt).toHaveBeenCalledTimes(2)
  expect(await sealer.decrypt(await profile.get('telemetry/queue.encrypted'))).toBe('events')

  const migrated = await folderContents(profile.root)
  await profile.start()
  expect(await folderContents(profile.root)).toEqual(migrated)
  // Still three: the second start finds both files with the magic and only unseals them to check
  // them.
  expect(profile.secrets.decrypt).toHaveBeenCalledTimes(3)
})

describe('a backup that exists is never replaced', () => {
  // The name for a backup whose first place is taken by other bytes. It holds the digest of the
  // content, so the same bytes lead to the same name at every try.
  const revision = `${account}.revision-${sha256Hex(legacyBytes('token'))}`

  test.each([
    ['the same bytes', 'legacy:token', { [account]: 'legacy:token' }],
    ['other bytes', 'older', { [account]: 'older', [revision]: 'legacy:token' }],
  ])('with %s', async (_, existing, backups) => {
    const profile = await aLegacyProfile()
    await profile.put(backupOf(account), existing)

    await profile.start()

    expect(await folderContents(join(profile.root, backupOf('')))).toEqual(backups)
  })

  test('and without a true backup the file is not migrated', async () => {
    const profile = await aLegacyProfile()
    // Both places that a backup may take now hold other bytes. The conflict is raised before the
    // file is written, which is why the original survives.
    await profile.put(backupOf(account), 'older')
    await profile.put(backupOf(revision), 'spoilt')

    await expect(profile.start()).rejects.toMatchObject({ code: 'LOCAL_STORAGE_BACKUP_CONFLICT' })

    expect(await profile.get(account)).toEqual(legacyBytes('token'))
  })
})

test('no backup is written through a link', async () => {
  const profile = await aLegacyProfile()
  const outside = await temporaryFolder()
  // The link leads to a real folder, so making the folder would succeed quietly; only the look at
  // the link itself stops the backup.
  await symlink(outside, join(profile.root, 'secure-storage-legacy-backup'))

  await expect(profile.start()).rejects.toMatchObject(unreadableKey)

  expect(await folderContents(outside)).toEqual({})
})

test('nothing is migrated under a key that opens none of the sealed files', async () => {
  const profile = await aProfile()
  await profile.seal('telemetry/queue.encrypted')
  await profile.put(account, legacyBytes('token'))
  // The length is right, so the key has to be tried on a sealed file to be found wrong. The start
  // lists only the legacy account file, so that trial needs the telemetry file.
  await profile.put(keyFile, Buffer.alloc(32))

  await expect(profile.start()).rejects.toMatchObject(unreadableKey)

  expect(await profile.get(account)).toEqual(legacyBytes('token'))
})

test('a file that changes while the secret store reads it is left alone', async () => {
  const profile = await aLegacyProfile()
  // Changes the file between the first read and the write. The second read, just before writing,
  // sees other bytes and gives up; otherwise the older token would replace the newer one.
  profile.secrets.decrypt.mockImplementationOnce(async () => {
    await profile.put(account, legacyBytes('newer token'))
    return { text: 'token' }
  })

  await expect(profile.start()).rejects.toMatchObject(unreadableKey)

  expect(await profile.get(account)).toEqual(legacyBytes('newer token'))
})

test.each([
  ['SECURE_STORAGE_UNAVAILABLE', async () => ({ failure: 'unavailable' as const })],
  ['SECURE_STORAGE_DECRYPT_FAILED', async () => ({ failure: 'decrypt-failed' as const })],
  ['SECURE_STORAGE_READ_FAILED', () => Promise.reject(new Error('no bus'))],
])('after %s the file is as it was, and the next opening asks again', async (code, answer) => {
  const profile = await aLegacyProfile()
  profile.secrets.decrypt.mockImplementationOnce(answer)
  const storage = profile.newProcess()

  // With nothing sealed in the profile the key is unproven, so even 'decrypt-failed' stops the
  // opening instead of passing as a damaged file. The reader forgets a request that failed this
  // way, and the next opening can ask again.
  await expect(storage.open(profile.report)).rejects.toMatchObject({ code })
  expect(await profile.get(account)).toEqual(legacyBytes('token'))

  await storage.open(profile.report)
  expect(await storage.sealer.decrypt(await profile.get(account))).toBe('token')
})

describe('a secret store that asks the user', () => {
  afterEach(() => void vi.useRealTimers())

  async function aWaitingOpening() {
    const profile = await aLegacyProfile()
    const asked = deferred()
    const answer = deferred<{ text: string }>()
    profile.secrets.decrypt.mockImplementation(() => {
      asked.resolve()
      return answer.promise
    })
    // Only these two are faked, so that file access goes on by itself while the clock stands
    // still.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const storage = profile.newProcess()
    // Two calls at once share one opening, and both end with its result.
    const openings = Promise.all([storage.open(profile.report), storage.open(profile.report)])
    // The read sets its timers in the same turn in which it calls the store, so from here on the
    // clock can be moved.
    await asked.promise
    return { profile, storage, openings, answer }
  }

  test('is hinted at, timed out, and joined by the next opening', async () => {
    const { profile, storage, openings, answer } = await aWaitingOpening()

    vi.advanceTimersByTime(1_500)
    expect(profile.progress.at(-1)).toEqual({ phase: 'authorization', group: 'account', completed: 0, total: 1 })
    expect(storage.legacyReadCompletion()).toBeUndefined()
    // 1,500 + 28,500 ms reach the time-out of 30,000 ms exactly.
    vi.advanceTimersByTime(28_500)
    await expect(openings).rejects.toMatchObject({ code: 'SECURE_STORAGE_TIMEOUT' })

    // Answers the request that timed out. The reader has kept it under the digest of its bytes, so
    // the next opening takes this answer and the store is called once in all.
    answer.resolve({ text: 'token' })
    expect(await storage.legacyReadCompletion()).toBe(true)
    await storage.open(profile.report)
    expect(profile.secrets.decrypt).toHaveBeenCalledTimes(1)
    expect(storage.legacyReadCompletion()).toBeUndefined()
  })

  test('does not hold up a stop', async () => {
    const { profile, storage, openings } = await aWaitingOpening()

    storage.stop()

    await expect(openings).rejects.toThrow('本地数据恢复已停止，原数据仍保留。')
    // The stop has to end the race and clear its hint and time-out as well, although the store has
    // still not answered.
    expect(vi.getTimerCount()).toBe(0)
    expect(await profile.get(account)).toEqual(legacyBytes('token'))
  })
})
