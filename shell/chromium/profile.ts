import { randomBytes } from 'node:crypto'
import { mkdir, readFile, readlink, rm } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { writeAtomic } from '../../lib/files/write-atomic.ts'
import { unlessMissing } from '../../lib/system-error.ts'

/** No flag keeps Chromium from offering, over the window, to translate it or to save its passwords and forms. */
const firstPreferences = {
  translate: { enabled: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  // A guest would otherwise offer to go on to a site whose certificate has failed.
  ssl: { error_override_allowed: false },
  browser: { enable_spellchecking: false },
}

export interface Profile {
  folder: string
  /**
   * Part of the host name under which Chromium asks for the application's pages. It lasts as long as the profile,
   * since Chromium remembers that name and forgets the pages' storage when it is installed under another.
   */
  secret: string
}

/** Only for the holder of the instance lock. */
export async function openProfile(folder: string): Promise<Profile> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const [secret] = await Promise.all([readOrCreate(folder), removeForeignLock(folder)])
  return { folder, secret }
}

/** Sets a new profile up, and answers the secret of any. */
async function readOrCreate(folder: string): Promise<string> {
  const path = join(folder, 'page-secret')
  const kept = await unlessMissing(readFile(path, 'utf8'))
  if (kept) return kept
  const secret = randomBytes(24).toString('hex')
  await writeAtomic(join(folder, 'Default/Preferences'), JSON.stringify(firstPreferences))
  await writeAtomic(path, secret)
  return secret
}

/** A lock that was left under another host name makes Chromium ask a question and wait for ever. */
async function removeForeignLock(folder: string): Promise<void> {
  const lock = join(folder, 'SingletonLock')
  const holder = await unlessMissing(readlink(lock))
  if (holder && holder.replace(/-\d+$/, '') !== hostname()) await rm(lock, { force: true })
}
