/*
 * Installs real packages over one another and watches the application replace itself. A packaged
 * 0.1.0 is started and signed in, a newer version is packed and published, and the update is
 * accepted through the page, the rail or a blocking dialog. After each switch the test waits for
 * the expected version to run before it touches the window again. Along the way it covers a return
 * to an older stable version, a withdrawn release, a read-only folder and a version that fails to
 * start.
 */
import { readdir, readlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type Journey, lookAt } from '../support/journeys/journey.ts'
import { aPackagedVersion, openUpdatesPage, untilVersionRuns } from '../support/journeys/package-journey.ts'
import { enterNewProject, sendMessage } from '../support/journeys/task-journey.ts'
import { whileReadOnly } from '../support/machine/small-disk.ts'
import { signIn } from '../support/person.ts'
import { plansIn } from '../support/samples/update-plans.ts'
import { steps } from '../support/services.ts'

/**
 * Ten minutes for each test, since they pack versions and restart the application.
 */
const timeout = 600_000
const notes = '图表导出更快。\n修复了云盘上传偶尔停住的问题。'

const status = (journey: Journey, text: string) => journey.page.getByRole('status').filter({ hasText: text })
/**
 * Limited to the main navigation, because a page or dialog can have a button with the same words,
 * such as 更新并重启.
 */
const railButton = (journey: Journey, name: string) =>
  journey.control('navigation', '主导航').getByRole('button', { name })

/** Signed in, and past the check that follows a start. */
async function startSignedIn(journey: Journey): Promise<void> {
  await journey.start()
  await signIn(journey.page, journey.services.trial)
  // A failed snapshot gives false instead of a phase, so the poll simply tries again. The tests
  // publish only after this returns; with a release already out, the phase would not settle on
  // no-release.
  const phase = () =>
    journey.page.evaluate(() => window.desktop.snapshot()).then(read => read.ok && read.value.update.phase)
  await expect.poll(phase).toBe('no-release')
}

/**
 * The half-written reply must still be there, so this also proves that the conversation outlived
 * the change of version.
 */
async function openHistory(journey: Journey): Promise<void> {
  await journey.control('button', /^比较两组 · /).click()
  await journey.page.getByText('写到一半').waitFor()
}

/**
 * Checking the question first keeps a button from being pressed in the wrong box, as 稍后 occurs in
 * more than one.
 */
async function answer(journey: Journey, question: string, button: string): Promise<void> {
  const box = await journey.messageBox()
  expect(box.text).toContain(question)
  await box.press(button)
}

test('a release is found and installed while a task runs, and the way back to stable is open', {
  timeout,
}, async () => {
  const { journey, packages, archive, target } = await aPackagedVersion('0.1.0')
  const { office, model } = journey.services
  const newer = await packages.pack('0.2.0')
  await startSignedIn(journey)
  await enterNewProject(journey, '小鼠体重')
  // The model says a few words and then goes silent, which leaves the task running during the
  // update.
  model.next([steps.say('写到一半'), steps.silence()])
  await sendMessage(journey, '比较两组')
  await journey.page.getByText('写到一半').waitFor()

  await office.releases.publish({ version: '0.2.0', channel: 'latest', archive: newer, notes })
  await openUpdatesPage(journey)
  await lookAt(journey, 'no-release')
  // Held before the click, so the download cannot get past 0% until the pictures are taken.
  const download = journey.services.hold(/\.tar\.gz$/)
  await journey.control('button', '安装最新版').click()
  const reminder = await journey.messageBox()
  await journey.picture('reminder', reminder.page)
  await reminder.press('前往版本更新')
  await railButton(journey, '正在下载 0%').waitFor()
  await lookAt(journey, 'downloading')
  download.release()
  await journey.page.getByText('新版本 0.2.0 已就绪').waitFor()
  await lookAt(journey, 'ready')

  await railButton(journey, '更新并重启').click()
  await journey.picture('question', (await journey.messageBox()).page)
  await answer(journey, '更新到 0.2.0 并重启？', '更新并重启')
  await untilVersionRuns(journey, '0.2.0')
  // The new version is already running; this is the old process, which has to have ended without
  // an error.
  expect(await journey.exited()).toBe(0)
  await openHistory(journey)
  await openUpdatesPage(journey)
  await status(journey, '当前已是该通道的最新版本。').waitFor()
  await lookAt(journey, 'updated')
  expect(await readlink(join(target, 'current'))).toBe('versions/0.2.0')

  // The stable release is older than the running 0.2.0, and is offered all the same.
  await office.releases.publish({ version: '0.1.0', channel: 'stable', archive })
  await journey.control('button', '安装最新稳定版').click()
  await journey.control('button', '安装稳定版并重启').click()
  await answer(journey, '安装稳定版 0.1.0 并重启？', '安装稳定版并重启')
  await untilVersionRuns(journey, '0.1.0')
  await openHistory(journey)
  // Polled because the folder may still hold other entries for a while after the new start. Both
  // versions stay installed.
  await expect.poll(() => readdir(target)).toEqual(['current', 'versions', 'virelo-desktop'])
  expect(await readdir(join(target, 'versions'))).toEqual(['0.1.0', '0.2.0'])
})

test('a withdrawn release is refused, a read-only installation gets the manual way, a broken release is undone', {
  timeout,
}, async () => {
  const { journey, packages, target } = await aPackagedVersion('0.1.0')
  const { releases } = journey.services.office
  // Comes before the packing, so that 0.2.0 is built unable to start.
  packages.breakStart()
  const release = { version: '0.2.0', channel: 'stable', archive: await packages.pack('0.2.0') } as const
  await startSignedIn(journey)
  await openUpdatesPage(journey)
  async function install() {
    await journey.control('button', '安装稳定版并重启').click()
    await answer(journey, '安装稳定版 0.2.0 并重启？', '安装稳定版并重启')
  }

  await releases.publish(release)
  await journey.control('button', '检查更新').click()
  await answer(journey, '新版本 0.2.0 可用', '稍后')
  await journey.page.getByText('稳定版 0.2.0 已就绪').waitFor()
  // Withdrawn once the download is ready, so the refusal has to come from a check made at the
  // moment of installing.
  releases.withdraw('stable')
  await install()
  await journey.page.getByRole('alert').getByText('该版本已变更或撤回，请重新检查更新。').waitFor()
  await lookAt(journey, 'withdrawn')

  await releases.publish(release)
  await railButton(journey, '下载新版').click()
  // The folder is read-only just for this attempt. The downloaded update is kept, and the install
  // after the block uses it without another download.
  await whileReadOnly(target, async () => {
    await install()
    await journey.picture('manual', (await journey.messageBox()).page)
    await answer(journey, '当前位置需要手动安装', '稍后')
    await status(journey, '已保留下载的更新，稍后可以继续安装。').waitFor()
  })

  await install()
  // Sorted, so the order in which the plans are read does not matter. Three attempts to install
  // leave two plans, and the rolled-back one belongs to the version that cannot start. The long
  // timeout leaves room for the failed start and the way back.
  const phases = async () => (await plansIn(journey.installation.userData)).map(plan => plan.phase).sort()
  await expect.poll(phases, { timeout: 120_000 }).toEqual(['cancelled', 'rolled-back'])
  await untilVersionRuns(journey, '0.1.0')
  await openUpdatesPage(journey)
  // The check that follows each start finds the release again, and takes the place of the sentence about the failure.
  await journey.page.getByText('稳定版 0.2.0 已就绪').waitFor()
  await journey.picture('rolled-back')
  // Unlike after a successful update, the folder of the failed version is removed.
  await expect.poll(() => readdir(join(target, 'versions'))).toEqual(['0.1.0'])
})

test('the update that a blocking policy asks for lifts it', { timeout }, async () => {
  const { journey, packages } = await aPackagedVersion('0.1.0')
  const { releases, releasePolicy } = journey.services.office
  const archive = await packages.pack('0.2.0')
  await startSignedIn(journey)
  await releases.publish({ version: '0.2.0', channel: 'stable', archive })
  // Set while the application runs and after the release is out, so the dialog can lead straight
  // to a version that satisfies it.
  releasePolicy.set({ min_supported_version: '0.2.0' })
  const dialog = () => journey.control('alertdialog', '需要更新后继续使用')

  await dialog().getByRole('button', { name: '检查并下载更新' }).click()
  await answer(journey, '新版本 0.2.0 可用', '稍后')
  await dialog().getByRole('button', { name: '更新并重启' }).waitFor()
  await lookAt(journey, 'required')
  await dialog().getByRole('button', { name: '更新并重启' }).click()
  await answer(journey, '安装稳定版 0.2.0 并重启？', '安装稳定版并重启')
  await untilVersionRuns(journey, '0.2.0')
  await openUpdatesPage(journey)
  // Counting does not wait, so the updates page is opened first to show that the window can be
  // used again.
  expect(await dialog().count()).toBe(0)
})
