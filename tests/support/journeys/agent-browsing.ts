import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { vi } from 'vitest'
import { say, type Work } from '../../../services/model/scripts/language.ts'
import { xdotool } from '../machine/virtual-desktop.ts'
import type { Journey } from './journey.ts'
import { sendMessage } from './task-journey.ts'

const patience = { timeout: 60_000, interval: 100 }

/** Grants every approval. It needs no drawn frame, so it also works while the window is minimised. */
export async function allowUntilTurnsEnded(journey: Journey, count: number): Promise<void> {
  await vi.waitUntil(async () => {
    await journey.control('button', '允许本次').evaluateAll(([button]) => (button as HTMLElement | undefined)?.click())
    return (await endedTurns(journey).count()) >= count
  }, patience)
}

export async function minimise({ installation }: Journey): Promise<void> {
  await xdotool(installation.desktop, 'getactivewindow', 'windowminimize', '--sync')
}

export async function filesBelow(folder: string, name: RegExp): Promise<string[]> {
  const paths = await readdir(folder, { recursive: true })
  return paths.filter(path => name.test(path)).map(path => join(folder, path))
}

/** Has the model do this in its next turn, with every approval granted. Returns what the work returns. */
export async function letAgent<Outcome>(journey: Journey, work: () => Work<Outcome>): Promise<Outcome> {
  const outcomes: Outcome[] = []
  const ended = await endedTurns(journey).count()
  journey.services.model.script = function* () {
    outcomes.push(yield* work())
    return [say('做完了。')]
  }
  await sendMessage(journey, '请继续')
  await allowUntilTurnsEnded(journey, ended + 1)
  if (outcomes.length === 0) throw new Error(await journey.page.locator('.vrd-turn').last().innerText())
  return outcomes[0] as Outcome
}

/** Answers Chromium's own file dialog, which `open` brings up. */
export async function chooseUpload(journey: Journey, path: string, open: () => Promise<unknown>): Promise<void> {
  const { desktop } = journey.installation
  const activeWindow = () => xdotool(desktop, 'getactivewindow').catch(() => '')
  const mainWindow = await activeWindow()
  await open()
  await vi.waitUntil(async () => ![mainWindow, ''].includes(await activeWindow()), patience)
  await xdotool(desktop, 'sleep', '0.5', 'key', 'ctrl+l', 'type', path)
  // Enter would cancel. The dialog drops a key that comes while it is still completing the name.
  await vi.waitUntil(async () => {
    if ((await activeWindow()) === mainWindow) return true
    await xdotool(desktop, 'key', 'alt+o', 'sleep', '0.5')
    return false
  }, patience)
}

function endedTurns({ page }: Journey) {
  return page.locator('#vrd-task-conversation .vrd-turn-timing-finished')
}
