import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { Pipe } from './pipe.ts'
import type { Session } from './session.ts'

const politeEndMs = 3000
const keptLogLength = 4000
const cause = /:FATAL:|Missing X server|No usable sandbox/
const lacksSandbox = /No usable sandbox/
const sandboxAdvice =
  'This system gives its users no user namespaces, so Chromium needs its sandbox helper. ' +
  'On Debian: sudo apt-get install chromium-sandbox'

export interface Command {
  program: string
  args: readonly string[]
  env: NodeJS.ProcessEnv
}

/** One run of Chromium. It ends by itself when this process dies, because its pipe closes. */
export class ChromiumProcess {
  readonly session: Session
  readonly exited: Promise<void>
  private readonly child: ChildProcess
  private log = ''

  constructor({ program, args, env }: Command) {
    // In a process group of its own, so that Ctrl+C in a terminal reaches only the main process.
    const detached = process.platform !== 'win32'
    this.child = spawn(program, args, { env, detached, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] })
    this.session = new Pipe(this.child.stdio[3] as Writable, this.child.stdio[4] as Readable).root
    this.child.stderr?.on('data', text => this.remember(String(text)))
    this.exited = new Promise<void>(resolve => {
      this.child.once('exit', () => resolve())
      this.child.once('error', error => resolve(this.remember(error.message)))
    }).then(() => this.session.end())
  }

  /** The line of Chromium's log that most likely says why it ended. */
  get lastWords(): string {
    const lines = this.log.trim().split('\n')
    const line = lines.find(line => cause.test(line)) ?? lines.at(-1) ?? ''
    if (lacksSandbox.test(line)) return sandboxAdvice
    return line.replace(/^\[.*?\] /, '')
  }

  /** Asks first, since only then does Chromium write its cookies and storage. */
  async end(): Promise<void> {
    const timer = setTimeout(() => this.kill(), politeEndMs)
    this.session.post('Browser.close')
    await this.exited
    clearTimeout(timer)
  }

  private kill(): void {
    const { pid } = this.child
    try {
      // The whole group, for `program` may be a script that runs Chromium as its child.
      if (pid) process.kill(process.platform === 'win32' ? pid : -pid, 'SIGKILL')
    } catch {
      // It ended in this very moment.
    }
  }

  private remember(text: string): void {
    this.log = (this.log + text).slice(-keptLogLength)
  }
}
