import { randomBytes } from 'node:crypto'
import { mkdir, readFile, readlink, rm } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { writeAtomic } from '../../lib/files/write-atomic.ts'
import { matches } from '../../lib/pure/records.ts'
import { killGroup } from '../../lib/run-program.ts'
import { unlessMissing } from '../../lib/system-error.ts'
import { poll } from '../../lib/waiting/poll.ts'

/** No flag keeps Chromium from offering, over the window, to translate it or to save its passwords and forms. */
const firstPreferences = {
  translate: { enabled: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  // A guest would otherwise offer to go on to a site whose certificate has failed.
  ssl: { error_override_allowed: false },
  browser: { enable_spellchecking: false },
}

const orphanLimitMs = 3000

export interface Profile {
  folder: string
  /**
   * Part of the host name under which Chromium asks for the application's pages. It lasts as long as the profile,
   * since Chromium remembers that name and forgets the pages' storage when it is installed under another.
   */
  secret: string
  /** For downloads and prints on their way. What a killed application has left there goes at the next start. */
  passingFolder: string
}

/** Only for the holder of the instance lock. */
export async function openProfile(folder: string): Promise<Profile> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const [secret] = await Promise.all([readOrCreate(folder), releaseLock(folder)])
  const passingFolder = join(folder, 'taken')
  // It may fail while a killed application's printing Chromium is still ending. The next start then does it.
  await rm(passingFolder, { recursive: true, force: true }).catch(() => {})
  await mkdir(passingFolder, { recursive: true })
  return { folder, secret, passingFolder }
}

/** Sets a new profile up, and returns the secret of any. */
async function readOrCreate(folder: string): Promise<string> {
  const path = join(folder, 'page-secret')
  const kept = await unlessMissing(readFile(path, 'utf8'))
  // Chromium would refuse any other name, and the window would never open again.
  if (matches(kept, /^[0-9a-f]{48}$/)) return kept
  const secret = randomBytes(24).toString('hex')
  await writeAtomic(join(folder, 'Default/Preferences'), JSON.stringify(firstPreferences))
  await writeAtomic(path, secret)
  return secret
}

/** A lock that was left under another host name makes Chromium ask a question and wait for ever. */
async function releaseLock(folder: string): Promise<void> {
  const lock = join(folder, 'SingletonLock')
  const holder = (await unlessMissing(readlink(lock))) ?? ''
  const host = holder.replace(/-\d+$/, '')
  const pid = Number(/\d+$/.exec(holder))
  if (holder && host !== hostname()) await rm(lock, { force: true })
  else if (pid) await endOrphan(pid, folder)
}

/** The Chromium of a main process that was killed ends soon after it. Until then, a new one would give way to it. */
async function endOrphan(pid: number, folder: string): Promise<void> {
  // The number may be another program's by now.
  const hasEnded = async () => {
    const command = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')
    return !command.includes(`--user-data-dir=${folder}`)
  }
  if (await poll(hasEnded, { everyMs: 20, limitMs: orphanLimitMs })) return
  killGroup(pid)
  await poll(hasEnded, { everyMs: 20, limitMs: orphanLimitMs })
}
