import { link, lstat, mkdir, rm, writeFile } from 'node:fs/promises'
import { uptime } from 'node:os'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { readFileBounded } from '../../lib/files/read-bounded.ts'
import { isRunning } from '../../lib/is-running.ts'
import { newId } from '../../lib/pure/clock.ts'
import { fieldsOf, isIntegerBetween, parseJson } from '../../lib/pure/records.ts'
import { hasErrorCode } from '../../lib/system-error.ts'

export type ReleaseLock = () => Promise<void>

interface LockOptions {
  /** Without it the lock is tried once. */
  waitMs?: number
  signal?: AbortSignal
}

const pollMs = 100
const unreadableStaleAfterMs = 60_000
const lockLimitBytes = 4096

/** A lock between processes. Returns nothing while a living process holds it. */
export async function takeLock(
  path: string,
  { waitMs = 0, signal }: LockOptions = {},
): Promise<ReleaseLock | undefined> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  const text = JSON.stringify({ pid: process.pid, token: newId() })
  const deadline = performance.now() + waitMs
  while (true) {
    signal?.throwIfAborted()
    const written = await create(path, text)
    if (written !== undefined) return () => removeIfStill(path, written)
    if (await removeStaleLock(path)) continue
    if (performance.now() >= deadline) return undefined
    await sleep(pollMs, undefined, { signal })
  }
}

/** Returns whether it removed one. */
export async function removeStaleLock(path: string): Promise<boolean> {
  try {
    const { ino, mtimeMs } = await lstat(path)
    const text = await readLock(path)
    const { pid } = fieldsOf(parseJson(text))
    const isHeld = isIntegerBetween(pid, 1)
      ? isRunning(pid) && !isFromBeforeBoot(mtimeMs)
      : Math.abs(Date.now() - mtimeMs) <= unreadableStaleAfterMs
    if (isHeld || (await lstat(path)).ino !== ino || (await readLock(path)) !== text) return false
    await rm(path)
    return true
  } catch {
    // A lock that can't be examined counts as held, and one that has gone is found free at the next try.
    return false
  }
}

/** After a power cut the process that the lock names is another one. */
function isFromBeforeBoot(writtenAt: number): boolean {
  return writtenAt < Date.now() - uptime() * 1000
}

/** The lock appears together with its content, so that no crash leaves one that names nobody. Returns that content. */
async function create(path: string, text: string): Promise<string | undefined> {
  const draft = `${path}.${newId()}`
  try {
    const written = await writeFile(draft, text, { mode: 0o600 }).then(() => text, emptyIfFull)
    await link(draft, path)
    return written
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return undefined
    throw error
  } finally {
    await rm(draft, { force: true })
  }
}

/** A full disk still takes an empty file. That lock holds for a minute, long enough to remove a component. */
function emptyIfFull(error: unknown): string {
  if (hasErrorCode(error, 'ENOSPC')) return ''
  throw error
}

async function removeIfStill(path: string, text: string): Promise<void> {
  // A lock that stays behind is stale once this process has ended.
  if ((await readLock(path)) === text) await rm(path).catch(() => {})
}

function readLock(path: string): Promise<string> {
  return readFileBounded(path, lockLimitBytes).then(String, () => '')
}
