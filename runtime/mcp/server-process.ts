import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import { isRecord, parseJson } from '../../lib/pure/records.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { within } from '../../lib/waiting/within.ts'
import type { Environment } from '../config/config.ts'
import { type Line, LineSplitter } from '../wire/line-splitter.ts'

const messageLimitBytes = 10 * MiB
/** The whole runtime has two seconds to end. */
const patienceMs = 1000

/**
 * A tool server on its standard streams. The SDK's own transport starts one only after the SDK has been read; this one
 * starts up in the meantime.
 */
export class ServerProcess implements Transport {
  onmessage?: (message: JSONRPCMessage) => void
  onclose?: () => void
  onerror?: (error: Error) => void
  private readonly child: ChildProcess
  private readonly started: Promise<unknown>

  constructor([program, ...args]: [string, ...string[]], cwd: string | undefined, env: Environment) {
    // A server that held the runtime's error stream would keep the desktop waiting for it to close.
    this.child = spawn(program, args, { cwd, env, stdio: ['pipe', 'pipe', 'ignore'] })
    this.started = once(this.child, 'spawn')
    // Nobody waits for it yet.
    this.started.catch(() => {})
    this.child.on('close', () => this.onclose?.())
    for (const each of [this.child, this.child.stdin, this.child.stdout]) {
      each?.on('error', error => this.onerror?.(error))
    }
  }

  /** Its output may stay open longer: a server can close its input alone, or leave both to a child. */
  get hasEnded(): boolean {
    return !this.child.stdin?.writable
  }

  async start(): Promise<void> {
    await this.started
    const lines = new LineSplitter(messageLimitBytes)
    this.child.stdout?.on('data', (chunk: Buffer) => {
      for (const line of lines.push(chunk)) this.receive(line)
    })
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const { stdin } = this.child
    if (!stdin?.writable) throw new Error('The server has ended')
    if (!stdin.write(`${JSON.stringify(message)}\n`)) await once(stdin, 'drain')
  }

  /** Some servers stay when their input closes, and others when they get the signal. */
  async close(): Promise<void> {
    const { child } = this
    if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return
    const ended = once(child, 'exit')
    child.stdin?.end()
    child.kill()
    if (!(await within(patienceMs, ended))) child.kill('SIGKILL')
  }

  private receive(line: Line): void {
    const message = 'text' in line ? parseJson(line.text) : undefined
    if (isRecord(message)) this.onmessage?.(message as JSONRPCMessage)
    // Whoever waits for the answer in it would wait until the time limit.
    if ('tooLong' in line) void this.close()
  }
}
