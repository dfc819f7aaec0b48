/*
 * Shares 100 kills evenly among 5 packaged desktops, 20 for each, and passes on the resulting
 * figures.
 */
import type { Figure } from './measuring/figure.ts'
import { killInstallations } from './updates/kills.ts'
import { withPackagedDesktops } from './updates/packaged-desktop.ts'

const kills = 100
const sideBySide = 5

export default function (): AsyncIterable<Figure> {
  return withPackagedDesktops(sideBySide, desktops => killInstallations(desktops, kills / sideBySide))
}
