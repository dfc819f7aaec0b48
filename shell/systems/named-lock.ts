import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { sha256Hex } from '../../lib/sha256.ts'
import { hasErrorCode } from '../../lib/system-error.ts'

/** Locks a folder by a socket or pipe that lies elsewhere and is named after it. */
export async function takeNamedLock(folder: string, addressOf: (name: string) => string): Promise<Server | undefined> {
  const address = addressOf(`shell-${sha256Hex(folder).slice(0, 32)}`)
  const server = await listen(address)
  if (server || (await knock(address))) return server
  // Nobody is there: the holder has just ended, or has died and left a socket file.
  if (address.startsWith('/')) await rm(address, { force: true })
  return listen(address)
}

/** Returns whether somebody listens there, even if too busy to take the connection. */
export function knock(address: string): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(address, () => {
      socket.destroy()
      resolve(true)
    })
    socket.on('error', error => resolve(hasErrorCode(error, 'EAGAIN')))
  })
}

async function listen(address: string): Promise<Server | undefined> {
  const server = createServer()
  try {
    await once(server.listen(address), 'listening')
    return server
  } catch (error) {
    if (hasErrorCode(error, 'EADDRINUSE')) return undefined
    throw error
  }
}
