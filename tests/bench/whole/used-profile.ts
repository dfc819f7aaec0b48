/*
 * Measures how much later a full profile is ready for typing than an empty one. Each installation
 * has its own services, signs in and visits the pages once. For the full one, fill puts messages,
 * files and plans into the services before that visit, and storeAllSessions writes sessions to
 * disk after it. Seven rounds then launch both in turn, and the median of the differences is the
 * figure.
 */
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { aPlanConfig } from '../../../common/plans/plans.fixture.ts'
import { readDesktopState } from '../../../main/sessions/state/state-file.ts'
import type { PlanConfig } from '../../../services/plans/config/plan-config.ts'
import { openProfile } from '../../crashes/profile-services.ts'
import { Installation } from '../../support/installation.ts'
import { signIn } from '../../support/person.ts'
import { TestMessenger } from '../../support/services/messenger.ts'
import { TestServices } from '../../support/services.ts'
import { storeSessions } from '../agent/stored-sessions.ts'
import { type Figure, median } from '../measuring/figure.ts'
import { duringRun, inWindow } from '../measuring/runs.ts'
import { act } from '../measuring/workbench-calls.ts'

const starts = 7
const projects = 200
const sessionsEach = 10
const driveFiles = 10_000
const conversations = 100
const messagesEach = 1000
const plans = 1000

type Used = Awaited<ReturnType<typeof anInstallation>>

/** The starts alternate, so that a busy moment of the machine costs both. */
export async function* usedProfile(): AsyncIterable<Figure> {
  const empty = await anInstallation()
  const used = await anInstallation(fill)
  try {
    const laterMs = []
    // The difference is taken within a round: 2300 ms for the full profile and 1900 ms for the
    // empty one add 400. The median keeps a single disturbed round from deciding the figure.
    for (let round = 0; round < starts; round++) laterMs.push((await readyMs(used)) - (await readyMs(empty)))
    yield {
      name: 'a profile with years of work is ready for typing, later than an empty one',
      value: median(laterMs),
      unit: 'ms',
      goal: { atMost: 800 },
    }
  } finally {
    for (const { installation, services } of [empty, used]) {
      await installation.remove()
      await services.close()
    }
  }
}

/** Signed in, and with the caches that a visit to each page leaves. */
async function anInstallation(fillServices?: (services: TestServices) => void) {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin })
  fillServices?.(services)
  await duringRun(installation.launch(), () =>
    inWindow(installation, async page => {
      await signIn(page, services.trial)
      await act(page, { kind: 'homeSnapshot' })
      for (const name of ['云盘', '协作', '计划', '新建任务']) {
        await page.getByRole('button', { name: new RegExp(`^${name}`) }).click()
        await page.waitForLoadState('networkidle')
      }
    }),
  )
  // Has to follow the first run, since it reads the account's folder and the state kept there.
  if (fillServices) await storeAllSessions(installation)
  return { installation, services }
}

function fill(services: TestServices): void {
  const { office, trial } = services
  const messenger = new TestMessenger(services)
  for (let index = 0; index < conversations; index++) {
    const friend = services.addAccount({ nickname: `同事 ${index}` })
    // This makes 100 conversations of 1000 messages each, 100,000 in all.
    messenger.fill(messenger.direct(trial, friend), messagesEach)
  }
  const parentId = office.drive.folders.create(trial.id, { name: '测序' }).id
  for (let index = 0; index < driveFiles; index++) {
    office.drive.uploads.saveFile(trial.id, { name: `sample_${index}.fastq`, bytes: Buffer.from('ACGT'), parentId })
  }
  for (let index = 0; index < plans; index++) {
    const config = aPlanConfig({ title: `传代第 ${index} 瓶细胞` })
    office.planner.plans.create(trial.id, config as PlanConfig)
  }
}

async function storeAllSessions({ userData, folder }: Installation): Promise<void> {
  const homeRoot = join(userData, 'divur-accounts')
  // One account has signed in here, so the first entry is taken as its folder.
  const [accountKey = ''] = await readdir(homeRoot)
  const home = join(homeRoot, accountKey)
  const project = join(folder, 'project')
  await mkdir(project)
  const { sealer } = await openProfile(userData)
  const data = await readDesktopState(home, sealer)
  // The result of the call is not used: the same data object is handed in here and written back
  // below, with the sealer that it was read with. 200 projects of 10 sessions make 2000.
  await storeSessions({ home, folder: project, data }, { projects, sessionsEach })
  await writeFile(join(home, 'desktop-state.encrypted'), await sealer.encrypt(JSON.stringify(data)))
}

/**
 * Both ends of the measurement use Date.now(), one here and one in the page, because the two
 * processes share the machine's clock but not the origin of performance.now().
 */
async function readyMs({ installation }: Used): Promise<number> {
  const launchedAt = Date.now()
  const { child, exited } = installation.launch()
  try {
    return (await inWindow(installation, readyAt)) - launchedAt
  } finally {
    child.kill()
    // Without this wait the next launch could overlap with the end of this process.
    await exited
  }
}

async function readyAt(page: Page): Promise<number> {
  // The condition yields the time itself once the text field is enabled and visible, so the way
  // back from the page to the test does not count. Until then it is falsy and is tried again.
  const ready = await page.waitForFunction(
    () => document.querySelector('.vrd-home-composer textarea:enabled')?.checkVisibility() && Date.now(),
  )
  return Number(await ready.jsonValue())
}
