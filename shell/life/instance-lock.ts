import { once } from 'node:events'
import { mkdir, realpath, rm } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { Emitter } from '../../lib/pure/emitter.ts'
import { sha256Hex } from '../../lib/sha256.ts'
import { hasErrorCode } from '../../lib/system-error.ts'
import type { OperatingSystem } from '../systems/operating-system.ts'

/** One process for each user-data folder. The lock is a listening socket, so it never outlives its holder. */
export class InstanceLock {
  readonly events = new Emitter<{ knocked: [] }>()

  private constructor(private readonly server: Server) {
    server.on('connection', socket => {
      socket.destroy()
      this.events.emit('knocked')
    })
  }

  /** Answers nothing when another process holds the lock; that one is told. */
  static async take(folder: string, system: Pick<OperatingSystem, 'lockAddress'>): Promise<InstanceLock | undefined> {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const address = system.lockAddress(`shell-${sha256Hex(await realpath(folder)).slice(0, 32)}`)
    let server = await listen(address)
    if (!server) {
      if (await knock(address)) return undefined
      // Nobody is there: the holder has just ended, or has died and left a socket file.
      if (address.startsWith('/')) await rm(address, { force: true })
      server = await listen(address)
    }
    return server && new InstanceLock(server)
  }

  release(): void {
    this.server.close()
  }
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

function knock(address: string): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(address, () => {
      socket.destroy()
      resolve(true)
    })
    socket.on('error', () => resolve(false))
  })
}
