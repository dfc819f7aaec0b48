import type { ChildProcess } from 'node:child_process'
import { subscribe } from 'node:diagnostics_channel'
import { setTimeout as sleep } from 'node:timers/promises'

interface Started {
  describe(): string
  isRunning(): boolean
  end(): void
}

interface Origin {
  testName: string
  frames: string[]
}

/** Notes who starts each timer and child process in this process. */
export class LeakWatch {
  private readonly started = new Map<Started, Origin>()

  constructor(private readonly currentTestName: () => string | undefined) {
    globalThis.setTimeout = this.watchTimers(setTimeout, 'timeout')
    globalThis.setInterval = this.watchTimers(setInterval, 'interval')
    subscribe('child_process', message => this.noteChild((message as { process: ChildProcess }).process))
  }

  /** Ends what still runs after the grace period, in which a killed process can exit, and returns a text for each. */
  async collect(graceMs: number): Promise<string[]> {
    const running = () => [...this.started].filter(([started]) => started.isRunning())
    const deadline = performance.now() + graceMs
    while (running().length > 0 && performance.now() < deadline) await sleep(10)
    const leaks = running()
    this.started.clear()
    for (const [started] of leaks) started.end()
    return leaks.map(([started, { testName, frames }]) =>
      [`${started.describe()}, started by "${testName}"`, ...frames].join('\n'),
    )
  }

  private watchTimers<Start extends typeof setTimeout | typeof setInterval>(start: Start, kind: string): Start {
    const apply = (target: Start, self: unknown, args: unknown[]) => {
      const timer: NodeJS.Timeout = Reflect.apply(target, self, args)
      const frames = callers()
      // Node and the packages keep timers of their own, for pools of connections, that no test can end.
      if (isOurs(frames[0])) {
        this.note(frames, {
          describe: () => `${kind} of ${args[1]} ms`,
          // Node has no public way to ask whether a timer has fired or was cleared.
          isRunning: () => !Reflect.get(timer, '_destroyed'),
          end: () => clearTimeout(timer),
        })
      }
      return timer
    }
    return new Proxy(start, { apply })
  }

  private noteChild(child: ChildProcess): void {
    this.note(callers(), {
      describe: () => `process ${child.pid} (${child.spawnfile})`,
      isRunning: () => child.pid !== undefined && child.exitCode === null && child.signalCode === null,
      end: () => child.kill('SIGKILL'),
    })
  }

  private note(frames: string[], started: Started): void {
    // Tests that measure the heap would otherwise count every timer that has ever run.
    for (const earlier of this.started.keys()) if (!earlier.isRunning()) this.started.delete(earlier)
    this.started.set(started, {
      testName: this.currentTestName() ?? 'the file’s set-up',
      frames: frames.filter(isOurs),
    })
  }
}

let sharedWatch: LeakWatch | undefined

/** Test files that run in one process share the watch, since each one wraps the timers once more. */
export function watchThisProcess(currentTestName: () => string | undefined): LeakWatch {
  sharedWatch ??= new LeakWatch(currentTestName)
  return sharedWatch
}

function callers(): string[] {
  const frames = (new Error().stack ?? '').split('\n').slice(1)
  return frames.filter(frame => !frame.includes(import.meta.filename))
}

const isOurs = (frame = '') => /\.tsx?:\d/.test(frame) && !frame.includes('node_modules')
