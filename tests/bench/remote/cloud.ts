/*
 * Measures a cloud computer from the application's window: how much later its messages reach the
 * gateway than local ones, both ready and stopped, and how a download compares with the same
 * number of canned replies. `withAComputer` prepares the services, the signed-in window and the
 * computer, and hands them on as one `Setting`. The messages come before the download, because the
 * download replaces browser functions in the page and leaves them replaced.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { MiB } from '../../../lib/pure/sizes.ts'
import { Installation } from '../../support/installation.ts'
import { chooseFromAccountMenu, signIn } from '../../support/person.ts'
import { TestComputer } from '../../support/services/cloud-computer.ts'
import { faults, steps, TestServices } from '../../support/services.ts'
import { attachToChromium } from '../../support/window/driven-chromium.ts'
import { startSession } from '../agent/running-application.ts'
import { durationMs, type Figure, median } from '../measuring/figure.ts'
import { duringRun } from '../measuring/runs.ts'
import { act, untilAllEnded } from '../measuring/workbench-calls.ts'
import { msUntilGateway } from './until-gateway.ts'

interface Setting {
  page: Page
  services: TestServices
  computer: TestComputer
  /** Of the window's account. */
  revision: number
}

const messages = 7
/**
 * 160 chunks of 256 KiB are exactly the 40 MiB of the file.
 */
const chunks = 160

export function cloudFigures(): Promise<Figure[]> {
  return withAComputer(async setting => [...(await messageDelays(setting)), await download(setting)])
}

async function withAComputer(measure: (setting: Setting) => Promise<Figure[]>): Promise<Figure[]> {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin })
  try {
    return await duringRun(installation.launch(), async () => {
      // A driver that watches the network is sent every chunk as well.
      const context = await attachToChromium(installation.userData, { watchNetwork: false })
      // The page may be there already or still be opening.
      const page = context.pages()[0] ?? (await context.waitForEvent('page'))
      await signIn(page, services.trial)
      await startSession(page, installation)
      const computer = await TestComputer.start(services)
      const revision = await revisionOf(page)
      // Closes the browser whether measuring succeeds or fails, and before the installation is
      // removed.
      return measure({ page, services, computer, revision }).finally(() => context.browser()?.close())
    })
  } finally {
    await installation.remove()
    await services.close()
  }
}

async function messageDelays(setting: Setting): Promise<Figure[]> {
  const { page, services, computer } = setting
  const sessionId = (await act(page, { kind: 'snapshot' })).sessionId ?? ''
  const samples = { local: [] as number[], ready: [] as number[], stopped: [] as number[] }
  const timeCloudMessage = async () => {
    const ms = await msUntilGateway(services, () => submitFromWindow(setting))
    // Waits for the turn to end, so that neither the next message nor the stop meets one that is
    // still running. The wait is not part of the time.
    await computer.page(({ status }) => status === 'completed')
    return ms
  }
  // This first message is not timed, so that what happens only once in a session stays out of the
  // samples.
  services.model.next([steps.say('好')])
  await computer.send('第一条')
  await computer.page(({ status }) => status === 'completed')
  for (let count = 0; count < messages; count++) {
    // The draft is written before the clock starts, so a local sample covers the sending alone.
    await act(page, { kind: 'draft', sessionId, text: '本机' })
    samples.local.push(await msUntilGateway(services, () => act(page, { kind: 'send', sessionId })))
    await untilAllEnded(page)
    samples.ready.push(await timeCloudMessage())
    // The next message has to find the computer stopped. Once that message is completed the
    // computer is running again, as the `ready` sample of the next round needs.
    await computer.power('stop')
    samples.stopped.push(await timeCloudMessage())
    await sleep(300)
  }
  // With a local median of 400 ms, a stopped computer at 1,700 ms gives 1,300 ms, within its goal
  // of 1,500.
  const usual = median(samples.local)
  const figureOf = (state: 'ready' | 'stopped', atMost: number) => ({
    name: `until the gateway has it, a message to a ${state} cloud computer beyond a local one (${usual.toFixed(0)} ms)`,
    value: median(samples[state]) - usual,
    unit: 'ms',
    goal: { atMost },
  })
  return [figureOf('ready', 300), figureOf('stopped', 1500)]
}

/** As the session view does it: stored, looked for, and only then posted. */
function submitFromWindow({ page, computer, revision }: Setting): Promise<void> {
  const message = { text: '云端', effort: 'medium', permission: 'workspace', attachment_ids: [] }
  // The new id ties the steps below together: the stored draft, the lookup, the post and the
  // clearing all carry it.
  const body = { operation_id: randomUUID(), ...message, ...computer.ids, ...computer.consent }
  return page.evaluate(
    async ({ revision, value }) => {
      const key = 'cloud-computer-pending-v1'
      const { operation_id } = value.body
      // A GET gets no `body` field at all, rather than one that is undefined.
      const send = (method: 'GET' | 'POST', path: string, body?: object) =>
        window.desktop.businessRequest({ method, path: `/cloud-computers/v1${path}`, revision, ...(body && { body }) })
      await window.desktop.businessDraft({ kind: 'write', key, revision, value })
      // The id has not been posted yet, and the reply is not used. The call is made for the time
      // it takes.
      await send('GET', `/task-submissions/${operation_id}`)
      await send('POST', value.path, value.body)
      await window.desktop.businessDraft({ kind: 'clear', key, revision, value: { operation_id } })
    },
    { revision, value: { path: `${computer.path}/task-submissions`, body } },
  )
}

async function download({ page, services, computer, revision }: Setting): Promise<Figure> {
  // Random bytes hardly compress, so the transfer has to carry the full size.
  await writeFile(join(computer.folder, 'reads.bin'), randomBytes(40 * MiB))
  const path = `/cloud-computers/v1${computer.path}/sessions/${computer.sessionId}/query`
  const readAll = () =>
    page.evaluate(
      async ({ path, revision, chunks }) => {
        for (let index = 0; index < chunks; index++) {
          // The chunks are read one after the other, at offsets 0, 262,144 and so on up to 159 ×
          // 262,144.
          const body = { kind: 'files.chunk', path: 'reads.bin', offset: index * 256 * 1024 }
          const reply = await window.desktop.businessRequest({ method: 'POST', path, revision, body })
          const { snapshot } = JSON.parse(reply.ok ? new TextDecoder().decode(reply.value.bytes) : '')
          // `atob` gives one character per byte, so the length shows whether the chunk is whole.
          if (atob(snapshot.bytes).length !== 256 * 1024) throw new Error('A chunk is missing')
        }
      },
      { path, revision, chunks },
    )
  // A real chunk serves as the canned reply, so that both sides of the comparison handle the same
  // amount of data and differ in the work behind it.
  const snapshot = await computer.query({ kind: 'files.chunk', path: 'reads.bin', offset: 0 })
  // The fault covers just the 160 requests of `readAll`. The download from the panel comes after
  // them and so reaches the computer itself.
  services.faults.next(/\/query$/, faults.answerWith(200, { updated_at: 1, state: 'ready', snapshot }), chunks)
  const cannedMs = await durationMs(readAll)
  const realMs = await downloadFromPanel(page, 'reads.bin', 40 * MiB)
  const name = `a cloud file of 40 MiB (${realMs.toFixed(0)} ms) against ${chunks} canned chunks`
  // 1,600 ms against 500 ms for the canned chunks gives 3.2 times.
  return { name, value: realMs / cannedMs, unit: 'times', goal: { atMost: 4 } }
}

/** From the click until the whole file is handed to the window's download, whose dialog is left out. */
async function downloadFromPanel(page: Page, name: string, size: number): Promise<number> {
  const button = (label: string) => page.getByRole('button', { name: label, exact: true })
  await chooseFromAccountMenu(page, '云端电脑')
  await button('打开项目 云端低氧').click()
  await button('文件').click()
  await button(name).click()
  // A trial click waits until the button can be clicked but does not click it, which keeps that
  // wait out of the time.
  await button('下载').click({ trial: true })
  const handed = await button('下载').evaluate(
    (download: HTMLElement) =>
      new Promise<{ size: number; ms: number }>((resolve, reject) => {
        const start = performance.now()
        // Keeps the finished file from opening a save dialog. It is set on anchors alone, so the
        // `click` on the button below still works.
        HTMLAnchorElement.prototype.click = () => {}
        // An object URL is made from a complete blob, so this call marks the end of the transfer.
        URL.createObjectURL = (file: Blob) => {
          resolve({ size: file.size, ms: performance.now() - start })
          return ''
        }
        // Has no effect once the promise is resolved.
        setTimeout(() => reject(new Error('The download never ended')), 120_000)
        download.click()
      }),
  )
  // A file cut short would otherwise look like a fast download.
  if (handed.size !== size) throw new Error(`The download has ${handed.size} bytes`)
  return handed.ms
}

function revisionOf(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const snapshot = await window.desktop.snapshot()
    return snapshot.ok && snapshot.value.account.status === 'signed-in' ? snapshot.value.account.revision : 0
  })
}
