import { readFileSync } from 'node:fs'
import type { Socket } from 'node:net'
import { endianness } from 'node:os'

/** The kernel's tables of sockets. A peer with an IPv6 socket reaches our port at a mapped address. */
const socketTables = [
  { path: '/proc/net/tcp', prefix: [] },
  { path: '/proc/net/tcp6', prefix: [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 255] },
]

/** A table is read page by page, so a row can slip through while other sockets come and go. */
const readsOfTables = 3

/** The user whose program is at the other end of a loopback connection, on Linux. */
export function findPeerOwner(socket: Socket): number | undefined {
  for (let read = 0; read < readsOfTables; read++) {
    for (const { path, prefix } of socketTables) {
      const peer = tableAddress(prefix, socket.remoteAddress, socket.remotePort)
      const own = tableAddress(prefix, socket.localAddress, socket.localPort)
      const owner = findOwnerInTable(readTable(path), `${peer} ${own}`)
      if (owner !== undefined) return owner
    }
  }
  return undefined
}

/** A peer that has closed already has no inode, and shows as root whoever it was. */
export function findOwnerInTable(table: string, ends: string): number | undefined {
  const row = table.split('\n').find(line => line.includes(`: ${ends} `))
  const [uid, , inode] = row?.trim().split(/\s+/).slice(7) ?? []
  return inode === undefined || inode === '0' ? undefined : Number(uid)
}

function readTable(path: string): string {
  try {
    return readFileSync(path, 'latin1')
  } catch {
    // Without IPv6 there is no such table, and a peer that stands in none is refused.
    return ''
  }
}

function tableAddress(prefix: number[], address = '0.0.0.0', port = 0): string {
  const bytes = Buffer.from([...prefix, ...address.split('.').map(Number)])
  if (endianness() === 'LE') bytes.swap32()
  return `${bytes.toString('hex')}:${port.toString(16).padStart(4, '0')}`.toUpperCase()
}
