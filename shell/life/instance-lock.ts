import { mkdir, realpath } from 'node:fs/promises'
import type { Server } from 'node:net'
import { Emitter } from '../../lib/pure/emitter.ts'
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

  /** Returns nothing when another process holds the lock; that one is told. */
  static async take(folder: string, system: Pick<OperatingSystem, 'takeLock'>): Promise<InstanceLock | undefined> {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const server = await system.takeLock(await realpath(folder))
    return server && new InstanceLock(server)
  }

  release(): void {
    this.server.close()
  }
}
