/*
 * Runs the update measurements strictly one after another, so they don't compete for the machine:
 * reports, a 1 GB download, then the restart.
 */
import type { Figure } from './measuring/figure.ts'
import { timeDownload } from './updates/download.ts'
import { withPackagedDesktops } from './updates/packaged-desktop.ts'
import { timeReports } from './updates/reports.ts'
import { timeRestart } from './updates/restart.ts'

export default async function* (): AsyncIterable<Figure> {
  yield* timeReports()
  yield* timeDownload(1e9)
  yield* withPackagedDesktops(1, timeRestart)
}
