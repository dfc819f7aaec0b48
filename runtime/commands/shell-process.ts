import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { constants } from 'node:os'
import { stripVTControlCharacters } from 'node:util'
import type { IPty } from '@lydell/node-pty'
import { Keyboard } from './keyboard.ts'

export const shell = '/bin/bash'

export interface Launch {
  /** A program and its arguments. */
  argv: string[]
  cwd: string
  env: NodeJS.ProcessEnv
  tty: boolean
}

export interface ProcessListener {
  output(text: string): void
  exit(code: number): void
}

export interface ShellProcess {
  pid: number
  /** Only a process in a terminal takes input. */
  write?(text: string): void
}

/** What the package's terminals have beyond their declared type, except on Windows. */
type UnixTerminal = IPty & { fd: number; on(event: 'close', listener: () => void): void }

/** How long output may trail behind the exit. Whatever keeps the pipe open beyond that runs in the background. */
const trailingOutputMs = 500
const terminalSize = { cols: 160, rows: 50 }

// The terminal package leaves its descriptors open across `exec`. Inherited, they would let a sandboxed command
// type into a terminal that runs outside the sandbox.
const closeInherited = `for fd in /dev/fd/*; do fd=\${fd##*/}; ((fd > 2)) && eval "exec $fd>&-"; done`

// Node's pipes are sockets, which can't be opened by name, and many scientific programs write to /dev/stdout.
// One real pipe for both streams also keeps them in order.
const throughRealPipe = 'exec > >(exec /bin/cat) 2>&1'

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
    await Promise.race([drained, new Promise(resolve => setTimeout(resolve, trailingOutputMs).unref())])
    listener.exit(code ?? exitCodeOfSignal(signal ? constants.signals[signal] : 0))
  })
  return { pid: Number(child.pid) }
}

async function startInTerminal({ argv, cwd, env }: Launch, listener: ProcessListener): Promise<ShellProcess> {
  const pty = await import('@lydell/node-pty')
  const terminal = pty.spawn(shell, preparedBy([closeInherited], argv), { cwd, env, ...terminalSize }) as UnixTerminal
  const keyboard = new Keyboard(terminal.fd)
  terminal.on('close', () => keyboard.close())
  terminal.onData(text => listener.output(stripVTControlCharacters(text).replace(/\r+\n/g, '\n')))
  terminal.onExit(({ exitCode, signal }) => listener.exit(signal ? exitCodeOfSignal(signal) : exitCode))
  return { pid: terminal.pid, write: text => keyboard.type(text) }
}

/** As shells report it. */
const exitCodeOfSignal = (signal: number) => 128 + signal
