import { type LatestRun, pause } from '../../base/index.ts'

interface RepeatedRead {
  pass: (signal: AbortSignal) => Promise<void>
  onFailure: (failure: unknown) => void
  /** Between two passes, by whether the window is visible. */
  pauseMs: { visible: number; hidden: number }
}

/** The first pass begins at once. It goes on, also after a failure, until `runs` starts another or ends. */
export function readRepeatedly(runs: LatestRun, { pass, onFailure, pauseMs }: RepeatedRead): void {
  const loop = async (signal: AbortSignal) => {
    while (true) {
      await pass(signal).catch(failure => !signal.aborted && onFailure(failure))
      await pause(document.hidden ? pauseMs.hidden : pauseMs.visible, signal)
    }
  }
  void runs.run(loop, () => {})
}
