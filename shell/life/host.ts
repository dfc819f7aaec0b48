import { spawn } from 'node:child_process'
import type { Unsubscribe } from '../../lib/pure/emitter.ts'
import type { Ending } from './application-life.ts'

const endSignals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const

/** The process that the shell runs in. */
export interface Host {
  env: NodeJS.ProcessEnv
  onEndSignal(listener: () => void): Unsubscribe
  /** Called when Chromium has ended and the instance lock is free. */
  end(ending: Ending): void
}

export const thisProcess: Host = {
  env: process.env,

  onEndSignal(listener) {
    for (const signal of endSignals) process.on(signal, listener)
    return () => {
      for (const signal of endSignals) process.off(signal, listener)
    }
  },

  end({ code, relaunchArgs }) {
    if (relaunchArgs) {
      const args = [...process.execArgv, ...process.argv.slice(1, 2), ...relaunchArgs]
      spawn(process.execPath, args, { detached: true, stdio: 'inherit' })
    }
    process.exit(code)
  },
}
