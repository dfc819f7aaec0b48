import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { newId } from '../../../lib/pure/clock.ts'

/** The runtime's end of the pipe to `virelo-code-host`. The host is started by the first command. */
export class CodeHostLink {
  /** Begins the mark of every command of this runtime. */
  readonly mark = `${newId()}/`
  private host: Promise<ChildProcess> | undefined

  constructor(private readonly program: string) {}

  /** Throws when there is no host, since nothing may start that could be left behind. */
  async ensureRunning(): Promise<void> {
    this.host ??= this.start()
    await this.host
  }

  private async start(): Promise<ChildProcess> {
    // In a session of its own: the desktop kills the runtime's whole process group.
    const host = spawn(this.program, [this.mark], { detached: true, stdio: ['pipe', 'ignore', 'ignore'], env: {} })
    host.unref()
    const forget = () => {
      this.host = undefined
    }
    // Without free file descriptors a host fails to start and never closes.
    host.once('error', forget).once('close', forget)
    await once(host, 'spawn')
    return host
  }
}
