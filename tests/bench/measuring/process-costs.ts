import { readFile, writeFile } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ApplicationProcess, Installation } from '../../support/installation.ts'

const clockTickMs = 10

/** The runtimes and their tool servers are as many as the sessions that are open. */
export const isOfApplication = (command: string) => !/virelo-runtime|playwright-mcp/.test(command)

/** Pages that several processes share count once. */
export function sharedMemoryMb(installation: Installation, counts?: (command: string) => boolean): Promise<number> {
  return sumMemoryMb(installation, ['Pss'], counts)
}

/**
 * Without the pages of program files. The kernel drops those when it needs room, and another Chromium that runs on the
 * machine takes its share of them.
 */
export function heldMemoryMb(installation: Installation, counts?: (command: string) => boolean): Promise<number> {
  return sumMemoryMb(installation, ['Pss_Anon', 'Pss_Shmem'], counts)
}

async function sumMemoryMb(
  installation: Installation,
  kinds: string[],
  counts = (_command: string) => true,
): Promise<number> {
  let kilobytes = 0
  for (const { pid, command } of await installation.processes()) {
    if (!counts(command)) continue
    const rollup = await readFile(`/proc/${pid}/smaps_rollup`, 'utf8').catch(() => '')
    for (const kind of kinds) kilobytes += Number(rollup.match(new RegExp(`^${kind}:\\s+(\\d+)`, 'm'))?.[1] ?? 0)
  }
  return (kilobytes * 1024) / 1e6
}

/** What a process holds, or held at its peak. */
export async function processMemoryMb(pid: number | undefined, field: 'VmRSS' | 'VmHWM'): Promise<number> {
  const [, kilobytes] = new RegExp(`${field}:\\s*(\\d+)`).exec(await readFile(`/proc/${pid}/status`, 'utf8')) ?? []
  if (!kilobytes) throw new Error(`Process ${pid} has ended`)
  return (Number(kilobytes) * 1024) / 1e6
}

/** How far the main process's memory rises during the work, at its peak. */
export async function peakGrowthMb({ child }: ApplicationProcess, work: () => Promise<unknown>): Promise<number> {
  const peakMb = () => processMemoryMb(child.pid, 'VmHWM')
  // Makes the kernel forget the peak so far.
  await writeFile(`/proc/${child.pid}/clear_refs`, '5')
  const before = await peakMb()
  await work()
  return (await peakMb()) - before
}

/** What all of the application's processes use during the coming time, in percent of one core. */
export async function cpuPercentDuring(
  installation: Installation,
  durationMs: number,
  counts = (_command: string) => true,
): Promise<number> {
  const before = await cpuMsByProcess(installation, counts)
  await sleep(durationMs)
  const after = [...(await cpuMsByProcess(installation, counts))]
  return (100 * after.reduce((sum, [pid, ms]) => sum + ms - (before.get(pid) ?? 0), 0)) / durationMs
}

async function cpuMsByProcess(
  installation: Installation,
  counts: (command: string) => boolean,
): Promise<Map<number, number>> {
  const used = new Map<number, number>()
  for (const { pid, command } of await installation.processes()) {
    if (!counts(command)) continue
    const stat = await readFile(`/proc/${pid}/stat`, 'utf8')
    const [user, system] = stat.slice(stat.lastIndexOf(')')).split(' ').slice(12)
    used.set(pid, (Number(user) + Number(system)) * clockTickMs)
  }
  return used
}
