/*
 * Measures how fast announcements appear, what recording diagnostics costs, and how much a full
 * queue slows a start, all on one installation. The order matters. The first run signs in, and the
 * queues made later in this process restore that account from the same folder. The flood comes
 * after the cost of the sink and leaves its files behind, which the last timing needs.
 */
import { readdir, rename, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { newId, systemClock } from '../../../lib/pure/clock.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { createAccountServices } from '../../../main/account/account-services.ts'
import { createCredentialStore } from '../../../main/account/session/credential-store.ts'
import { setObservationSink } from '../../../main/core/index.ts'
import { LocalStorage } from '../../../main/core/storage/local-storage.ts'
import { DiagnosticsQueue } from '../../../main/updates/diagnostics/diagnostics-queue.ts'
import { FakeShell } from '../../../shell/fake-shell.fixture.ts'
import { Installation } from '../../support/installation.ts'
import { collectGarbage } from '../../support/machine/collect-garbage.ts'
import { signIn } from '../../support/person.ts'
import { faults, TestServices } from '../../support/services.ts'
import { durationMs, type Figure } from '../measuring/figure.ts'
import { duringRun, inWindow, signedInAt } from '../measuring/runs.ts'

const starts = 7
const floodEvents = 100_000
const requestCount = 20_000

export async function* timeReports(): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin })
  const root = join(installation.userData, 'observability')
  try {
    yield await duringRun(installation.launch(), () => inWindow(installation, page => timeAnnouncement(page, services)))

    // Nothing can be delivered from here on, so what is recorded stays with the queue, and the
    // flood can fill it.
    services.faults.always(/observability/, faults.dropRequest())
    // One sealer serves the credential store and both queues. The storage is opened before they
    // are made.
    const storage = new LocalStorage(installation.userData, new FakeShell().legacySecrets)
    const { sealer } = storage
    await storage.open(() => {})
    const { queue, businessRequests } = await aQueueOn(installation, sealer, services)
    yield await timeSink(queue, () =>
      businessRequests.manager.begin({ method: 'GET', path: '/v1/drive/nodes' }, 1, 1).finish({ code: 'OK' }),
    )
    // The first queue is closed and its files are removed, so the flood's counts and sizes cover
    // its own events alone.
    await queue.close()
    await rm(root, { recursive: true })
    yield* flood((await aQueueOn(installation, sealer, services)).queue, join(root, 'queue'))
    yield await timeStarts(installation, join(root, 'queue'))
  } finally {
    await installation.remove()
    await services.close()
  }
}

async function timeAnnouncement(page: Page, services: TestServices): Promise<Figure> {
  await signIn(page, services.trial)
  const times: number[] = []
  // The number makes each title unique, so the wait can't be met by a banner that is already on
  // screen.
  for (let count = 1; count <= 6; count++) {
    const title = `第 ${count} 号公告`
    services.office.announcements.publish({ presentation: 'banner', title })
    times.push(await durationMs(() => page.getByText(title).waitFor()))
  }
  return {
    name: 'a published announcement on screen, the slowest',
    value: Math.max(...times),
    unit: 'ms',
    goal: { atMost: 1000 },
  }
}

/** In turns, and the best of each: whatever else the machine does can only make a start slower. */
async function timeStarts(installation: Installation, queueFolder: string): Promise<Figure> {
  const aside = join(installation.folder, 'full-queue')
  const withNone: number[] = []
  const withFiles: number[] = []
  for (let start = 0; start < starts; start++) {
    withFiles.push(await startMs(installation))
    await rename(queueFolder, aside)
    withNone.push(await startMs(installation))
    // The start without files may have made the folder anew. It has to go before the full one can
    // take its place again.
    await rm(queueFolder, { recursive: true, force: true })
    await rename(aside, queueFolder)
  }
  // With best starts of 812 ms and 790 ms the figure is 22.
  const value = Math.min(...withFiles) - Math.min(...withNone)
  return { name: 'a start with 400 queue files, more than with none', value, unit: 'ms', goal: { atMost: 50 } }
}

/** From the launch to the signed-in shell. */
async function startMs(installation: Installation): Promise<number> {
  const launchedAt = Date.now()
  return (await duringRun(installation.launch(), () => inWindow(installation, signedInAt))) - launchedAt
}

/** In this process, on the installation's own folder and under its account. */
async function aQueueOn({ userData }: Installation, sealer: Sealer, { origin }: TestServices) {
  const clock = systemClock
  const version = '0.1.0'
  const store = createCredentialStore(userData, sealer)
  const made = createAccountServices({ store, service: { environment: 'develop', origin }, version, clock })
  // Reads the credentials that the application stored at the sign-in in timeAnnouncement. Without
  // that earlier run there would be no account to restore.
  await made.account.restore()
  const client = { version, buildId: 'bench', platform: 'linux', arch: 'x64', development: false }
  const root = join(userData, 'observability')
  return {
    ...made,
    queue: new DiagnosticsQueue({ ...made, root, sealer, clock, client, getInstallationId: async () => newId() }),
  }
}

/** Only a request's bookkeeping is run: beside the network's own jitter the difference couldn't be seen. */
async function timeSink(queue: DiagnosticsQueue, request: () => void): Promise<Figure> {
  // What is passed as afterwards falls inside the timed span, so the writing that record puts off
  // is shared out among the requests. At 20,000 requests, 0.01 ms each stands for 200 ms in all.
  const eachMs = async (afterwards?: () => Promise<void>) => {
    const all = async () => {
      for (let count = 0; count < requestCount; count++) request()
      await afterwards?.()
    }
    return (await durationMs(all)) / requestCount
  }
  // The baseline has to be taken before the sink is set, as the same requests are recorded from
  // then on.
  const without = await eachMs()
  setObservationSink(
    (event, owner) => queue.record(event, owner),
    () => queue.owner(),
  )
  const value = (await eachMs(() => queue.persist())) - without
  // The sink belongs to the whole process. Left in place, it would go on feeding this queue after
  // timeReports has closed it.
  setObservationSink(undefined)
  return { name: 'a business request, more than without the sink', value, unit: 'ms', goal: { atMost: 0.2 } }
}

async function* flood(queue: DiagnosticsQueue, folder: string): AsyncIterable<Figure> {
  // Garbage is collected before each reading, so the difference shows what is still held and not
  // what merely awaits collection.
  const heapBytes = async () => {
    await collectGarbage()
    return process.memoryUsage().heapUsed
  }
  const before = await heapBytes()
  for (let count = 1; count <= floodEvents; count++) {
    queue.record({ event_name: 'runtime.rpc.result', attributes: { conversation_id: newId(), turn_id: newId() } })
    // Persists 200 times in the 100,000 events. The loop is otherwise synchronous, and awaiting
    // here also lets pending file work run.
    if (count % 500 === 0) await queue.persist()
  }
  // Taken before the queue is closed, while it still holds whatever it keeps in memory.
  const grownMb = ((await heapBytes()) - before) / 1e6
  await queue.close()
  // Read after the close, so the counts and the files on disk no longer change.
  const { queued, dropped } = await queue.status()
  const sizes = await Promise.all((await readdir(folder)).map(async name => (await stat(join(folder, name))).size))
  const name = '100,000 events offline'
  yield { name: `${name}: memory`, value: grownMb, unit: 'MB', goal: { atMost: 10 } }
  yield { name: `${name}: files`, value: sizes.length, unit: '', goal: { atMost: 400 } }
  yield {
    name: `${name}: disk`,
    value: sizes.reduce((sum, size) => sum + size) / MiB,
    unit: 'MiB',
    goal: { atMost: 20 },
  }
  // Each event must be either queued or counted as dropped: 60,000 and 40,000 give 0. The absolute
  // value also reveals events that were counted twice.
  yield {
    name: `${name}: neither kept nor counted as dropped`,
    value: Math.abs(floodEvents - queued - dropped),
    unit: '',
    goal: { atMost: 0 },
  }
}
