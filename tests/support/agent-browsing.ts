/*
 * Helps journeys in which an agent works behind a window: it grants approvals until enough turns
 * have ended, minimises the window and finds files by pattern.
 */
import { execFile } from 'node:child_process'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { vi } from 'vitest'
import type { Journey } from './journey.ts'

const patience = { timeout: 90_000, interval: 100 }

/** Grants every approval. It needs no drawn frame, so it also works while the window is minimised. */
export async function allowUntilTurnsEnded(journey: Journey, count: number): Promise<void> {
  const ended = journey.page.locator('#vrd-task-conversation .vrd-turn-timing-finished')
  await vi.waitUntil(async () => {
    // Clicks the first button at most and does nothing when there is none. Further approvals get
    // their turn in later passes, 100 ms apart.
    await journey.control('button', '允许本次').evaluateAll(([button]) => (button as HTMLElement | undefined)?.click())
    return (await ended.count()) >= count
  }, patience)
}

export async function minimise({ installation }: Journey): Promise<void> {
  await promisify(execFile)('xdotool', ['getactivewindow', 'windowminimize', '--sync'], installation.desktop)
}

export async function filesBelow(folder: string, name: RegExp): Promise<string[]> {
  const paths = await readdir(folder, { recursive: true })
  // The pattern is tried on the path relative to `folder`, so it can match a folder's name too.
  return paths.filter(path => name.test(path)).map(path => join(folder, path))
}
