import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { createInterface } from 'node:readline'

export const logFile = resolve('.local/application.log')

const logLimitBytes = 5 * 1024 * 1024
const lastLineCount = 12

/**
 * Leads the application's output into the log file. The terminal gets only the reason for a failed start.
 * Returns how far the start has come: `starting`, `open`, `running-already` or `failed`.
 */
export function logApplication(application, onOpen, file = logFile) {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  if (statSync(file, { throwIfNoEntry: false })?.size > logLimitBytes) renameSync(file, `${file}.old`)
  const run = { phase: 'starting', lastLines: [] }

  function take(line) {
    appendFileSync(file, `${line}\n`, { mode: 0o600 })
    run.lastLines = [...run.lastLines, line].slice(-lastLineCount)
    if (line.startsWith('VRD startup failed:')) run.phase = 'failed'
    if (line.startsWith('Virelo Desktop is running already')) run.phase = 'running-already'
    if (line.startsWith('{"event":"desktop-started"')) {
      run.phase = 'open'
      onOpen()
    }
    if (run.phase === 'failed' && !line.startsWith('{')) console.error(line)
  }

  for (const input of [application.stdout, application.stderr]) createInterface({ input }).on('line', take)
  return run
}
