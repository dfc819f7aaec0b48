import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Locator } from 'playwright-core'
import { onTestFinished, vi } from 'vitest'
import type { Journey } from '../journeys/journey.ts'
import { xdotool } from './virtual-desktop.ts'

interface ScreenPoint {
  x: number
  y: number
}

/**
 * A second program on the journey's screen, left of the application, that offers files to a drag and takes them.
 * Another Chromium wouldn't do: between two of its pages, Chromium takes the files out of a drag.
 */
export async function anotherProgram({ installation }: Journey, offeredPaths: string[] = []) {
  const addresses = offeredPaths.map(path => pathToFileURL(path).href)
  const { env } = installation.desktop
  const script = 'tests/support/machine/other-program.py'
  const program = spawn('python3', [script, ...addresses], { env, stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(async () => {
    if (program.kill()) await once(program, 'exit')
  })
  const lines = createInterface(program.stdout)
  await once(lines, 'line')
  let droppedPath: string | undefined
  lines.on('line', address => {
    droppedPath = fileURLToPath(address)
  })
  return { point: { x: 20, y: 300 }, droppedPath: async () => droppedPath }
}

/** The middle of an element of the application's window, which has a rim but no title bar of the system. */
export function screenPointOf(locator: Locator): Promise<ScreenPoint> {
  return locator.evaluate(element => {
    const { left, top, width, height } = element.getBoundingClientRect()
    const rim = (outerWidth - innerWidth) / 2
    return { x: Math.round(screenX + rim + left + width / 2), y: Math.round(screenY + rim + top + height / 2) }
  })
}

/** Drags with the screen's real pointer. Nothing tells when the system has taken a drag up, so a miss is repeated. */
export async function dragUntil(
  { installation }: Journey,
  from: ScreenPoint,
  to: ScreenPoint,
  hasArrived: () => Promise<unknown>,
): Promise<void> {
  const moves = (count: number, at: (step: number) => number[], pauseSeconds: number) =>
    Array.from({ length: count }, (_, step) => ['mousemove', ...at(step), 'sleep', pauseSeconds]).flat()
  const gesture = [
    ...['mousemove', from.x, from.y, 'sleep', 0.3, 'mousedown', 1],
    ...moves(40, step => [from.x + step, from.y], 0.01),
    // The system learns that the target takes the file only with a move after the target's answer.
    ...moves(8, step => [to.x + step, to.y], 0.1),
    ...['mouseup', 1],
  ]
  for (let attempt = 0; attempt < 3; attempt++) {
    await xdotool(installation.desktop, ...gesture)
    if (await vi.waitUntil(hasArrived, 8000).catch(() => false)) return
  }
  throw new Error('The drag did not arrive')
}
