import type { Figure } from './figure.ts'
import { killInstallations } from './updates/kills.ts'
import { PackagedDesktop } from './updates/packaged-desktop.ts'

export default async function* (): AsyncIterable<Figure> {
  const desktop = await PackagedDesktop.create()
  try {
    yield* killInstallations(desktop, 100)
  } finally {
    await desktop.remove()
  }
}
