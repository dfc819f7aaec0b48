/*
 * Launches the application in pairs, once with the component folders in userData and once with
 * them moved out, and yields the median of the differences. The folders are moved back after the
 * second start, so the next pair and whatever follows find them in place. Both folders must exist
 * beforehand, or the first move fails.
 */
import { rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { Installation } from '../../support/installation.ts'
import type { TestServices } from '../../support/services.ts'
import { durationMs, type Figure, median } from '../measuring/figure.ts'
import { duringRun, inWindow, signedInAt } from '../measuring/runs.ts'
import { act, untilAllEnded } from '../measuring/workbench-calls.ts'

const pairs = 7

/** Starts in turn with the installed components and with them put aside. */
export async function* timeStarts(installation: Installation, services: TestServices): AsyncIterable<Figure> {
  const { userData, folder } = installation
  const samples = []
  for (let count = 0; count < pairs; count++) {
    const installed = await timeStart(installation, services)
    await moveComponents(userData, folder)
    samples.push({ installed, without: await timeStart(installation, services) })
    await moveComponents(folder, userData)
  }
  for (const what of ['application', 'session'] as const) {
    // Subtracting within a pair keeps slow drifts of the machine out: 1520 ms against 1500 ms
    // counts as 20.
    const value = median(samples.map(({ installed, without }) => installed[what] - without[what]))
    yield { name: `start of the ${what}, later with both components`, value, unit: 'ms', goal: { atMost: 30 } }
  }
}

async function moveComponents(from: string, to: string): Promise<void> {
  for (const name of ['environments', 'components']) {
    // A start without the components may have made a folder of this name, and rename can't replace
    // one that has content.
    await rm(join(to, name), { recursive: true, force: true })
    await rename(join(from, name), join(to, name))
  }
}

function timeStart(installation: Installation, services: TestServices) {
  // Taken before the launch and from the wall clock, because signedInAt's result must be on the
  // same scale.
  const launchedAt = Date.now()
  return duringRun(installation.launch(), () =>
    inWindow(installation, async page => ({
      application: (await signedInAt(page)) - launchedAt,
      session: await sessionStartMs(page, services),
    })),
  )
}

/** From a new session's first message until the gateway has it. */
async function sessionStartMs(page: Page, services: TestServices): Promise<number> {
  const sessionId = (await act(page, { kind: 'sessionNew' })).sessionId ?? ''
  await act(page, { kind: 'draft', sessionId, text: '你好' })
  // The hold has to be in place before the message is sent, or the request could slip through
  // unnoticed. It is released on arrival, so the turn can go on and end.
  const { arrived, release } = services.hold('POST /api/model/v1/responses')
  const ms = await durationMs(() => Promise.all([act(page, { kind: 'send', sessionId }), arrived.then(release)]))
  await untilAllEnded(page)
  return ms
}
