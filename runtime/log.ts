import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { MiB } from '../lib/pure/sizes.ts'
import type { Log } from './extension.ts'

const rotateAtBytes = 5 * MiB

/** The client throws the error stream away, so what helps to find a fault goes into the home. */
export function createLog(home: string): Log {
  const path = join(home, 'log', 'runtime.log')
  return (event, details) => {
    try {
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
      if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > rotateAtBytes) renameSync(path, `${path}.old`)
      const line = { time: new Date().toISOString(), pid: process.pid, event, ...details }
      appendFileSync(path, `${JSON.stringify(line, withErrorTexts)}\n`, { mode: 0o600 })
    } catch {
      // A log that can't be written has nowhere to say so, and must not fail the work it describes.
    }
  }
}

const withErrorTexts = (_key: string, value: unknown) =>
  value instanceof Error ? (value.stack ?? value.message) : value
