import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { findPeerOwner } from './peer-owner.ts'

export interface LoopbackPort {
  listener: Server
  origin: string
}

const loopback = '127.0.0.1'

/** Outlasts the pauses between the application's polls, so that no connection is closed just as it is used again. */
const keepAliveMs = 120_000

/** Port 0 takes a free one. */
export async function openLoopbackPort(port: number): Promise<LoopbackPort> {
  const listener = createServer({ keepAliveTimeout: keepAliveMs })
  if (process.platform === 'linux') listener.prependListener('connection', refuseOtherUsers)
  await once(listener.listen(port, loopback), 'listening')
  return { listener, origin: `http://${loopback}:${(listener.address() as AddressInfo).port}` }
}

/** Every local user can connect, and would find reset codes and a known password behind the port. */
function refuseOtherUsers(socket: Socket): void {
  if (findPeerOwner(socket) !== process.geteuid?.()) socket.destroy()
}
