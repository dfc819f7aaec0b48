import { spawn } from 'node:child_process'
import { MiB } from './pure/sizes.ts'
import { hasErrorCode } from './system-error.ts'

export interface RunOptions {
  timeoutMs: number
  /** More output than this fails the run. */
  outputLimitBytes?: number
  env?: NodeJS.ProcessEnv
  cwd?: string
  signal?: AbortSignal
}

/** The program has ended by itself, with another status than 0. */
export class ProgramError extends Error {
  override readonly name = 'ProgramError'

  constructor(
    message: string,
    readonly output: string,
  ) {
    super(message)
  }
}

const hasProcessGroups = process.platform !== 'win32'
const toldErrorLength = 500

/**
 * Returns what the program printed, or throws unless it ends with status 0. Unlike `execFile`, it also ends what the
 * program has started, and returns only when it has gone: the caller may then delete the folder that it worked in.
 */
export async function runProgram(program: string, args: string[], options: RunOptions): Promise<string> {
  const { timeoutMs, outputLimitBytes = MiB, env, cwd, signal } = options
  signal?.throwIfAborted()
  const child = spawn(program, args, {
    env,
    cwd,
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: hasProcessGroups,
    windowsHide: true,
  })
  let failure: unknown
  const stop = (reason: unknown) => {
    failure ??= reason
    if (hasProcessGroups && child.pid) killGroup(child.pid)
    else child.kill()
  }
  let printedBytes = 0
  const [output, errors] = [child.stdout, child.stderr].map(stream => {
    const chunks: Buffer[] = []
    stream.on('data', (chunk: Buffer) => {
      printedBytes += chunk.length
      if (printedBytes > outputLimitBytes) stop(new Error(`${program} printed too much`))
      else chunks.push(chunk)
    })
    return chunks
  })
  const onAbort = () => stop(signal?.reason)
  const timer = setTimeout(() => stop(new Error(`${program} took too long`)), timeoutMs)
  signal?.addEventListener('abort', onAbort)
  child.on('error', stop).on('exit', () => stop(undefined))
  const status = await new Promise(resolve => child.once('close', (code, signalName) => resolve(code ?? signalName)))
  clearTimeout(timer)
  signal?.removeEventListener('abort', onAbort)

  if (failure) throw failure
  const textOf = (chunks: Buffer[] = []) => Buffer.concat(chunks).toString()
  if (status === 0) return textOf(output)
  throw new ProgramError(`${program} ended with ${status}: ${textOf(errors).slice(-toldErrorLength)}`, textOf(output))
}

export function killGroup(leader: number): void {
  try {
    process.kill(-leader, 'SIGKILL')
  } catch (error) {
    // macOS says EPERM of a group whose members have all ended.
    if (!hasErrorCode(error, 'ESRCH', 'EPERM')) throw error
  }
}
