/*
 * Times uploads from the project folder to the cloud drive, and how far they hold up calls over
 * the window's bridge. Each generator first writes its own files into the project of a running
 * installation. An upload is started from the page but timed by the line that the application logs
 * at its end; the same path is then sent by a bare script in a process of its own, and the two
 * times are divided. Uploads must run one after another, since a new log line is known only by its
 * position.
 */
import { writeFileSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { GiB } from '../../../lib/pure/sizes.ts'
import { writeSparseFile } from '../../drive-kills/sample-tree.ts'
import type { ApplicationProcess, Installation } from '../../support/installation.ts'
import { KillableProgram } from '../../support/machine/killable-program.ts'
import { bundleProgram } from '../../support/machine/programs.ts'
import type { TestServices } from '../../support/services.ts'
import { durationMs, type Figure } from '../measuring/figure.ts'
import { peakGrowthMb } from '../measuring/process-costs.ts'
import { inWindow } from '../measuring/runs.ts'
import type { BareJob } from './bare-upload.ts'

const inProject = ({ folder }: Installation, name: string) => join(folder, 'project', name)

export async function* timeLargeFiles(
  installation: Installation,
  services: TestServices,
  run: ApplicationProcess,
): AsyncIterable<Figure> {
  await writeSparseFile(inProject(installation, 'one.bin'), GiB)
  await writeSparseFile(inProject(installation, 'five.bin'), 5 * GiB)
  let oneMs = 0
  // The two uploads are measured together, since the first leaves room behind.
  const growth = await peakGrowthMb(run, async () => {
    // Only this time is kept. The larger file is there for the memory it may cost.
    oneMs = await uploadMs(installation, 'one.bin')
    await uploadMs(installation, 'five.bin')
  })
  const ratio = oneMs / (await bareMs(services, inProject(installation, 'one.bin')))
  yield { name: '1 GiB, against a bare script', value: ratio, unit: 'times', goal: { atMost: 1.2 } }
  yield { name: 'growth of the main process with 5 GiB', value: growth, unit: 'MB', goal: { atMost: 100 } }
}

export async function* timeSmallFiles(installation: Installation, services: TestServices): AsyncIterable<Figure> {
  for (const [name, count] of Object.entries({ warm: 500, few: 500, many: 10_000 })) {
    await fill(inProject(installation, name), count)
  }
  // The result is dropped: this run takes the costs that only a first upload has, which would
  // otherwise make `few` look slow and flatter the last figure.
  await uploadMs(installation, 'warm')
  const fewMs = await uploadMs(installation, 'few')
  const manyMs = await uploadMs(installation, 'many')
  const ratio = manyMs / (await bareMs(services, inProject(installation, 'many')))
  yield { name: '10,000 files of 4 kB, against a bare script', value: ratio, unit: 'times', goal: { atMost: 2 } }
  // Time per file in both folders: 20,000 ms for 10,000 files is 2 ms, 800 ms for 500 is 1.6 ms,
  // and the figure is 1.25.
  const perFile = manyMs / 10_000 / (fewMs / 500)
  yield { name: 'one file of 10,000, against one of 500', value: perFile, unit: 'times', goal: { atMost: 1.2 } }
}

export async function* timeBridgeCalls(installation: Installation): AsyncIterable<Figure> {
  // Each batch is a folder and its 999 files, so 50 of them make 50,000 entries.
  for (let batch = 0; batch < 50; batch++) await fill(inProject(installation, `tree/${batch}`), 999)
  const value = await inWindow(installation, async page => {
    // The longest call in a quiet window is the baseline, so that the figure holds only what the
    // transfer adds.
    const idleMs = await longestCallMs(page, () => sleep(10_000))
    await page.getByRole('button', { name: '文件', exact: true }).click()
    await page.locator('[data-file-path="tree"]').click({ button: 'right' })
    await page.getByRole('menuitem', { name: '保存到云盘' }).click()
    const busyMs = await longestCallMs(page, async () => {
      await page.getByRole('button', { name: '保存到此文件夹' }).click()
      await page.getByRole('button', { name: '查看文件' }).click()
      await page.locator('.vrd-transfer-task').getByText('正在传输', { exact: true }).waitFor({ timeout: 600_000 })
      // The other files would only be more of the same.
      await sleep(60_000)
    })
    return busyMs - idleMs
  })
  yield {
    name: 'longest bridge call while 50,000 entries are scanned and the first sent, longer than idle',
    value,
    unit: 'ms',
    goal: { atMost: 50 },
  }
}

async function fill(folder: string, count: number): Promise<void> {
  await mkdir(folder, { recursive: true })
  for (let index = 0; index < count; index++) {
    // The digits are ASCII, so padding to 4,096 characters gives exactly 4,096 bytes, and files in
    // one folder differ in content.
    writeFileSync(join(folder, `${index}.dat`), String(index).padEnd(4096))
    // The services live in this process.
    if (index % 200 === 0) await setImmediate()
  }
}

/** By the runner's own log line, so that no polling disturbs it. */
async function uploadMs(installation: Installation, sourcePath: string): Promise<number> {
  const batches = () => installation.output.match(/^.*"cloud-transfer-batch".*$/gm) ?? []
  const { length: earlier } = batches()
  await inWindow(installation, page => page.evaluate(saveFromProject, sourcePath))
  while (batches().length === earlier) await sleep(100)
  // Lines are only ever added, so with three earlier ones the new line is at index 3.
  const { result, durationMs } = JSON.parse(batches()[earlier] ?? '')
  if (result !== 'completed') throw new Error(`The upload of ${sourcePath} ended as ${result}`)
  return durationMs
}

async function bareMs(services: TestServices, path: string): Promise<number> {
  const script = new KillableProgram(await bundleProgram('tests/bench/drive/bare-upload.ts'))
  const job: BareJob = { origin: services.origin, token: services.tokenFor(), path }
  // Bundling and starting the script come before the clock, so that only the transfer is compared.
  await script.start([])
  return durationMs(() => script.ask(job))
    .catch(() => Promise.reject(new Error(script.complaints)))
    .finally(() => script.kill())
}

async function longestCallMs(page: Page, meanwhile: () => Promise<unknown>): Promise<number> {
  // The handle keeps this object alive in the page, so that the interval and the last `evaluate`
  // share it while `meanwhile` drives the same page.
  const calls = await page.evaluateHandle(() => {
    const calls = { longestMs: 0, timer: 0 }
    // A call starts every 50 ms even if the one before is still under way, and it counts once it
    // has returned.
    calls.timer = window.setInterval(async () => {
      const start = performance.now()
      await window.desktop.snapshot()
      calls.longestMs = Math.max(calls.longestMs, performance.now() - start)
    }, 50)
    return calls
  })
  await meanwhile()
  return calls.evaluate(({ timer, longestMs }) => {
    clearInterval(timer)
    return longestMs
  })
}

/** Runs in the page. */
async function saveFromProject(sourcePath: string): Promise<void> {
  const view = await window.desktop.workbench({ kind: 'snapshot' })
  const projectId = (view.ok && view.value.projects[0]?.id) || ''
  const started = await window.desktop.cloudTransfer({ kind: 'save-local', projectId, sourcePath, parentId: null })
  // The error passes through `evaluate` to `uploadMs`, which would otherwise wait endlessly for a
  // log line.
  if (!started.ok) throw new Error(started.message)
}
