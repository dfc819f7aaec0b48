import { readdir, readFile } from 'node:fs/promises'

/** The living processes whose command line names this folder, as each of Chromium's names its profile. */
export async function processesOn(folder: string): Promise<{ pid: number; commandLine: string }[]> {
  const pids = (await readdir('/proc')).map(Number).filter(Number.isInteger)
  const all = await Promise.all(
    pids.map(async pid => ({ pid, commandLine: await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '') })),
  )
  return all.filter(({ commandLine }) => commandLine.includes(folder))
}
