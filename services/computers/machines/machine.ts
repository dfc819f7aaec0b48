import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { chownSync, closeSync, mkdirSync, openSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { join } from 'node:path'
import type { HttpServer } from '../../http/http-server.ts'
import { confinedHost, type Programs, unprivilegedId } from './confinement.ts'

interface MachineDependencies {
  /** Holds its disk and its socket. Nothing on that disk is ever opened from here: it could be a link to anywhere. */
  folder: string
  programs: Programs
  /** The first line of its input, which no other process can read. */
  greeting: object
  serve(listener: Server): HttpServer
}

const graceMs = 5000
const keptComplaintLength = 2000

/** One run of a cloud computer: its processes, and the socket through which they reach the services. */
export class Machine {
  /** Settles when all of its processes are gone, with the last of what they have complained about. */
  readonly ended: Promise<string>
  private child?: ChildProcess
  private isEnding = false

  constructor(private readonly dependencies: MachineDependencies) {
    this.ended = this.run().catch(String)
  }

  get pid(): number | undefined {
    return this.child?.pid
  }

  /** The end of its input asks it to put its sessions away. */
  async stop(): Promise<void> {
    this.isEnding = true
    this.child?.stdin?.end()
    const force = setTimeout(() => this.child?.kill('SIGKILL'), graceMs)
    await this.ended
    clearTimeout(force)
  }

  private async run(): Promise<string> {
    const { folder, serve } = this.dependencies
    const disk = ownedFolder(join(folder, 'disk'))
    const link = ownedFolder(join(folder, 'link'))
    // A socket's path may have 107 bytes, and the data folder may lie anywhere.
    const linkHandle = openSync(link, 'r')
    const socket = `/proc/self/fd/${linkHandle}/socket`
    rmSync(socket, { force: true })
    const listener = createServer({ keepAliveTimeout: 0 })
    const http = serve(listener)
    try {
      await once(listener.listen(socket), 'listening')
      own(socket)
      return this.isEnding ? '' : await this.runProgram(disk, link)
    } finally {
      await http.close()
      closeSync(linkHandle)
    }
  }

  private async runProgram(disk: string, link: string): Promise<string> {
    const [program, ...args] = confinedHost({ ...this.dependencies.programs, disk, link })
    // In a group of its own, so that Ctrl+C reaches only the services, which stop it in order.
    const child = spawn(program, args, { env: {}, detached: true, stdio: ['pipe', 'ignore', 'pipe'] })
    this.child = child
    let complaints = ''
    child.stderr.setEncoding('utf8').on('data', text => {
      complaints = (complaints + text).slice(-keptComplaintLength)
    })
    // Input that it no longer takes shows as its end.
    child.stdin.on('error', () => {}).write(`${JSON.stringify(this.dependencies.greeting)}\n`)
    await once(child, 'close')
    return complaints
  }
}

function ownedFolder(path: string): string {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  own(path)
  return path
}

function own(path: string): void {
  if (unprivilegedId !== undefined) chownSync(path, unprivilegedId, unprivilegedId)
}
