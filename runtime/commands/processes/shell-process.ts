import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readSync } from 'node:fs'
import { constants } from 'node:os'
import { stripVTControlCharacters } from 'node:util'
import type { IPty } from '@lydell/node-pty'
import { KiB } from '../../../lib/pure/sizes.ts'
import { within } from '../../../lib/waiting/within.ts'
import { Keyboard } from './keyboard.ts'

const shell = '/bin/bash'

export interface Launch {
  /** A program and its arguments. */
  argv: string[]
  cwd: string
  env: NodeJS.ProcessEnv
  tty: boolean
}

interface ProcessListener {
  output(text: string): void
  exit(code: number): void
}

export interface ShellProcess {
  pid: number
  /** Only a process in a terminal takes input. */
  write?(text: string): void
}

/** What the package's terminals have beyond their declared type, except on Windows. */
type UnixTerminal = IPty & { fd: number; on(event: 'end' | 'close', listener: () => void): void }

/** How long output may trail behind the exit. Whatever keeps the pipe open beyond that runs in the background. */
const trailingOutputMs = 500
const terminalCapacityBytes = 128 * KiB
const terminalSize = { cols: 160, rows: 50 }

// The terminal package leaves its descriptors open across `exec`. Inherited, they would let a sandboxed command
// type into a terminal that runs outside the sandbox.
const closeInherited = `for fd in /dev/fd/*; do fd=\${fd##*/}; ((fd > 2)) && eval "exec $fd>&-"; done`

// Node's pipes are sockets, which can't be opened by name, and many scientific programs write to /dev/stdout.
// One real pipe for both streams also keeps them in order.
const throughRealPipe = 'exec > >(exec /bin/cat) 2>&1'

export const inShell = (command: string) => [shell, '--norc', '-c', command]

/** Lets Ctrl-C reach the program alone. It would also end the sandbox around it, and with that the whole session. */
export const asForegroundJob = (argv: string[]) => [...inShell('set -m; "$@"; exit'), 'virelo', ...argv]

/** Starts a program as the leader of a new session. */
export function startProcess(launch: Launch, listener: ProcessListener): Promise<ShellProcess> {
  return launch.tty ? startInTerminal(launch, listener) : startOnPipe(launch, listener)
}

function preparedBy(steps: string[], argv: string[]): string[] {
  return ['--norc', '-c', [...steps, 'exec "$@"'].join('; '), 'virelo', ...argv]
}

async function startOnPipe({ argv, cwd, env }: Launch, listener: ProcessListener): Promise<ShellProcess> {
  // Without input, a program that would wait for some ends at once.
  const child = spawn(shell, preparedBy([closeInherited, throughRealPipe], argv), {
    cwd,
    env,
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  await once(child, 'spawn')
  const drained = new Promise(resolve => child.stdout.once('close', resolve))
  child.stdout.setEncoding('utf8').on('data', listener.output)
  child.once('exit', async (code, signal) => {
    await within(trailingOutputMs, drained)
    listener.exit(code ?? exitCodeOfSignal(signal ? constants.signals[signal] : 0))
  })
  return { pid: Number(child.pid) }
}

async function startInTerminal({ argv, cwd, env }: Launch, listener: ProcessListener): Promise<ShellProcess> {
  const pty = await import('@lydell/node-pty')
  const terminal = pty.spawn(shell, preparedBy([closeInherited], argv), { cwd, env, ...terminalSize }) as UnixTerminal
  const keyboard = new Keyboard(terminal.fd)
  terminal.on('close', () => keyboard.close())
  const output = (text: string) => listener.output(stripVTControlCharacters(text).replace(/\r+\n/g, '\n'))
  terminal.onData(output)
  terminal.on('end', () => output(readRest(terminal.fd)))
  terminal.onExit(({ exitCode, signal }) => listener.exit(signal ? exitCodeOfSignal(signal) : exitCode))
  return { pid: terminal.pid, write: text => keyboard.type(text) }
}

/** Node takes the hang-up of a terminal for the end of its output, though the last lines may still be in it. */
function readRest(descriptor: number): string {
  const rest = Buffer.alloc(terminalCapacityBytes)
  let length = 0
  try {
    for (let count = 1; count > 0; length += count) count = readSync(descriptor, rest.subarray(length))
  } catch {
    // An empty terminal that has hung up answers with an error.
  }
  return rest.toString('utf8', 0, length)
}

/** As shells report it. */
const exitCodeOfSignal = (signal: number) => 128 + signal
