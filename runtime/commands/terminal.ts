import type { Unsubscribe } from '../../lib/pure/emitter.ts'
import { KiB, MiB } from '../../lib/pure/sizes.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { OutputBuffer } from './output-buffer.ts'
import { endFamily, familyVariable } from './processes/process-family.ts'
import { type Launch, type ShellProcess, startProcess } from './processes/shell-process.ts'

/** So much output that nobody has looked at is no log of a computation: it would only keep a processor busy. */
export const floodLimitCharacters = 256 * MiB

const emptyBuffer = () => new OutputBuffer(16 * KiB, 48 * KiB)

export interface Ending {
  exitCode: number
  cause: 'exited' | 'stopped' | 'flooded'
}

export interface TerminalFacts {
  processId: string
  threadId: string
  command: string
  cwd: string
  /** The sandbox that holds it, as a text to compare; nothing when none does. */
  confinedTo: string | undefined
}

/** One command from its start until its last output has been read. */
export class Terminal {
  private unread = emptyBuffer()
  private readonly end = deferred()
  private process: ShellProcess | undefined
  private viewer: ((text: string) => void) | undefined
  private cause: Ending['cause'] = 'exited'
  private stopping: Promise<boolean> | undefined
  private finalEnding: Ending | undefined

  constructor(
    readonly facts: TerminalFacts,
    private readonly mark: string,
  ) {}

  /** Nothing while it runs. */
  get ending(): Ending | undefined {
    return this.finalEnding
  }

  get takesInput(): boolean {
    return this.process?.write !== undefined
  }

  async start(launch: Launch): Promise<void> {
    this.process = await startProcess(
      { ...launch, env: { ...launch.env, [familyVariable]: this.mark } },
      { output: text => this.receive(text), exit: exitCode => this.finish(exitCode) },
    )
  }

  write(text: string): void {
    if (!this.ending) this.process?.write?.(text)
  }

  /** Hands over what is unread, then each new piece as it comes. */
  show(viewer: (text: string) => void): Unsubscribe {
    if (this.unread.length > 0) viewer(this.unread.text())
    this.viewer = viewer
    return () => {
      this.viewer = undefined
    }
  }

  /** What it has printed since the last call. */
  takeOutput(): string {
    const text = this.unread.text()
    this.unread = emptyBuffer()
    return text
  }

  /** Until it ends, the time is up or the signal is aborted. */
  async wait(waitMs: number, signal: AbortSignal): Promise<void> {
    if (signal.aborted) return
    const over = deferred()
    const giveUp = () => over.resolve()
    const timer = setTimeout(giveUp, waitMs)
    signal.addEventListener('abort', giveUp)
    await Promise.race([this.end.promise, over.promise])
    clearTimeout(timer)
    signal.removeEventListener('abort', giveUp)
  }

  /** Ends it with everything it started, and returns whether all of that is gone. */
  stop(): Promise<boolean> {
    if (!this.ending && this.cause === 'exited') this.cause = 'stopped'
    this.stopping ??= this.endProcesses().finally(() => {
      this.stopping = undefined
    })
    return this.stopping
  }

  private async endProcesses(): Promise<boolean> {
    // Once the leader has ended, its number may belong to a stranger.
    const gone = await endFamily(this.mark, this.ending ? undefined : this.process?.pid)
    if (gone && this.process) await this.end.promise
    return gone
  }

  private receive(text: string): void {
    if (this.cause === 'flooded') return
    this.unread.add(text)
    this.viewer?.(text)
    if (this.unread.length <= floodLimitCharacters) return
    this.cause = 'flooded'
    void this.stop()
  }

  private finish(exitCode: number): void {
    this.finalEnding = { exitCode, cause: this.cause }
    this.end.resolve()
  }
}
