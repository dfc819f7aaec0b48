import { readdirSync, readFileSync } from 'node:fs'

/** A `sleep` that can be told from every other on the machine, also from outside its sandbox. */
export function newSleeper() {
  const seconds = `3600.${String(Math.random()).slice(2)}`
  const pids = () => readdirSync('/proc').filter(pid => commandLineOf(pid).endsWith(`sleep\0${seconds}\0`))
  return {
    command: `/bin/sleep ${seconds}`,
    count: () => pids().filter(isSleep).length,
    killAll() {
      for (const pid of pids()) process.kill(Number(pid), 'SIGKILL')
    },
  }
}

const isSleep = (pid: string) => commandLineOf(pid).startsWith('/bin/sleep\0')

function commandLineOf(pid: string): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'latin1')
  } catch {
    // Not a process, or one that has just ended.
    return ''
  }
}
