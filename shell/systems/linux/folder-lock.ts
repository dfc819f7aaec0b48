import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtemp, open, readdir, rename, rm } from 'node:fs/promises'
import { createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { hasErrorCode } from '../../../lib/system-error.ts'
import { knock } from '../named-lock.ts'

/**
 * The lock is the folder `instance-lock`, which only the user can enter, with its holder's socket inside. It is made
 * under another name and moved into place, and the system moves a folder only over an empty one. No socket's name is
 * used twice, so whoever clears away a dead holder's can't hit that of a live one.
 */
export async function takeFolderLock(folder: string): Promise<Server | undefined> {
  const lock = join(folder, 'instance-lock')
  const candidate = await mkdtemp(`${lock}-`)
  let server: Server | undefined
  let isTaken = false
  try {
    server = await listenInside(candidate)
    do isTaken = await moveUnlessOccupied(candidate, lock)
    while (!isTaken && !(await knockOrClear(lock)))
    return isTaken ? server : undefined
  } finally {
    if (!isTaken) server?.close()
    await rm(candidate, { recursive: true, force: true })
  }
}

/** A socket's address holds only 107 bytes. This path is short whatever the folder's is, and follows it when it moves. */
async function openShortPath(folder: string) {
  const handle = await open(folder)
  return { path: `/proc/self/fd/${handle.fd}`, close: () => handle.close() }
}

async function listenInside(folder: string): Promise<Server> {
  const { path, close } = await openShortPath(folder)
  const server = createServer().once('close', close)
  try {
    await once(server.listen(join(path, randomUUID())), 'listening')
    return server
  } catch (error) {
    await close()
    throw error
  }
}

async function moveUnlessOccupied(from: string, to: string): Promise<boolean> {
  try {
    await rename(from, to)
    return true
  } catch (error) {
    if (hasErrorCode(error, 'ENOTEMPTY', 'EEXIST')) return false
    throw error
  }
}

/** Returns whether the holder lives. */
async function knockOrClear(lock: string): Promise<boolean> {
  const { path, close } = await openShortPath(lock)
  try {
    for (const name of await readdir(path)) {
      if (await knock(join(path, name))) return true
      await rm(join(path, name), { recursive: true, force: true })
    }
    return false
  } finally {
    await close()
  }
}
