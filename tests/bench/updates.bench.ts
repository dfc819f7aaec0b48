import type { Figure } from './figure.ts'
import { timeDownload } from './updates/download.ts'
import { PackagedDesktop } from './updates/packaged-desktop.ts'
import { timeReports } from './updates/reports.ts'
import { timeRestart } from './updates/restart.ts'

export default async function* (): AsyncIterable<Figure> {
  yield* timeReports()
  yield* timeDownload(1e9)
  const desktop = await PackagedDesktop.create()
  try {
    yield await timeRestart(desktop)
  } finally {
    await desktop.remove()
  }
}
