/*
 * Provides packaged installations that can be updated back and forth between two published
 * versions. withPackagedDesktops builds and publishes the packages, installs and opens the
 * desktops, hands them to the work and cleans up after it. A desktop has to be opened first, which
 * signs it in and gives it its session. After that, updates can follow one another: beginUpdate
 * sets one going and returns a reader for its plan on disk, and outcome tells what is there once
 * things are quiet.
 */
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { isUpdaterBusy, type PublicChannel } from '../../../common/updates/index.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { forEachConcurrently } from '../../../lib/pure/waiting/for-each-concurrently.ts'
import type { InstallPlan } from '../../../main/updates/install/install-plan.ts'
import { eventually } from '../../support/eventually.ts'
import { Installation } from '../../support/installation.ts'
import { signIn } from '../../support/person.ts'
import { Packages } from '../../support/samples/packages.ts'
import { plansIn } from '../../support/samples/update-plans.ts'
import { type TestAccount, TestServices } from '../../support/services.ts'
import { rethrowUnlessClosed } from '../../support/window/driven-chromium.ts'
import type { Figure } from '../measuring/figure.ts'
import { startTask } from '../measuring/in-a-task.ts'
import { inWindow } from '../measuring/runs.ts'
import { act } from '../measuring/workbench-calls.ts'

const versions = { stable: '0.1.0', latest: '0.2.0' }

export function untilStarted(readOutput: () => string | Promise<string>): Promise<boolean> {
  return eventually('the start of the application', async () => (await readOutput()).includes('"desktop-started"'))
}

export function silenceReminder({ userData }: Installation): Promise<void> {
  return writeAtomic(join(userData, 'update-reminder.json'), JSON.stringify({ shownAt: Date.now() }))
}

/** Runs the work with so many desktops, and takes them away again. They share their services and packages. */
export async function* withPackagedDesktops(
  count: number,
  work: (desktops: PackagedDesktop[]) => AsyncIterable<Figure>,
): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const desktops: PackagedDesktop[] = []
  try {
    const packages = await Packages.build({ folder: join(services.dataFolder, 'packages') }, services.origin)
    // With one on each channel, there is always another version to go to.
    const publish = async (channel: keyof typeof versions) => {
      const archive = await packages.pack(versions[channel])
      await services.office.releases.publish({ version: versions[channel], channel, archive })
      return archive
    }
    const archive = await publish('stable')
    await publish('latest')
    while (desktops.length < count) {
      const installation = await Installation.create({ packaged: true })
      // Listed before the package goes in, so the clean-up also removes an installation whose
      // setup failed.
      desktops.push(new PackagedDesktop(installation))
      await packages.install(archive, installation.folder)
    }
    // The desktops are opened at the same time, under the same account.
    await forEachConcurrently(desktops, count, desktop => desktop.open(services.trial))
    // The services and desktops stay up for as long as the figures are being read. The clean-up
    // also runs when the reader stops early or the work throws.
    yield* work(desktops)
  } finally {
    for (const { installation } of desktops) await installation.remove()
    await services.close()
  }
}

/** A real package that runs, signed in and with one session. */
export class PackagedDesktop {
  constructor(readonly installation: Installation) {}

  async open(account: TestAccount): Promise<void> {
    const { installation } = this
    await silenceReminder(installation)
    installation.launch()
    await untilStarted(() => installation.output)
    await inWindow(installation, async page => {
      await signIn(page, account)
      await startTask(page, installation.folder)
    })
  }

  /** Confirms the update to the other version. Returns how to read its plan, once that is there. */
  async beginUpdate(): Promise<() => Promise<InstallPlan | undefined>> {
    const { userData } = this.installation
    // Plans of earlier updates may still be in the folder. Their ids are noted so that the new
    // plan can be told from them.
    const earlier = (await plansIn(userData)).map(plan => plan.id)
    await inWindow(this.installation, async page => {
      let channel: PublicChannel = 'latest'
      // Besides waiting, this settles the channel from the version that runs: 0.1.0 goes to
      // 'latest', 0.2.0 back to 'stable'. An idle updater hasn't begun its check yet, and a busy
      // one hasn't finished it.
      const hasChecked = async () => {
        const read = await page.evaluate(() => window.desktop.snapshot())
        if (!read.ok) return false
        const { version, update } = read.value
        channel = version === versions.stable ? 'latest' : 'stable'
        return update.phase !== 'idle' && !isUpdaterBusy(update)
      }
      await eventually('the end of the check that follows a start', hasChecked, { everyMs: 200 })
      // The function runs in the page and can't see this scope, so the channel is passed as an
      // argument.
      const chosen = await page.evaluate(channel => window.desktop.selectUpdateChannel(channel), channel)
      if (!chosen.ok || chosen.value.phase !== 'ready') throw new Error(JSON.stringify(chosen))
      // Listening starts before the call that opens the window, or its event could be missed.
      const opened = page.context().waitForEvent('page')
      // With void the promise isn't returned to Playwright, so evaluate doesn't wait for an
      // installation that needs the click below to go on.
      await page.evaluate(() => void window.desktop.installUpdate())
      // The click leads to a restart, which may close the window before Playwright has finished
      // with it.
      await (await opened)
        .getByRole('button', { name: /并重启$/ })
        .click()
        .catch(rethrowUnlessClosed)
    })
    // Reads the folder at each call, so the caller sees the phase and the process ids as they
    // change, and undefined when the plan is gone.
    const readPlan = async () => (await plansIn(userData)).find(plan => !earlier.includes(plan.id))
    await eventually('the plan', readPlan)
    return readPlan
  }

  /** Waits until no helper works, and returns what the user is left with, if with anything. */
  async outcome() {
    let shown: Awaited<ReturnType<PackagedDesktop['look']>>
    let emptyLooks = 0
    const isCalm = async () => {
      const commands = (await this.installation.processes()).map(running => running.command).join('\n')
      // A process that is just being replaced by another program shows no environment, so one look isn't enough.
      emptyLooks = commands.includes('/out/main/main.js') || commands.includes('vrd-update-helper') ? 0 : emptyLooks + 1
      // Looks when the application runs and no helper does. A look that fails or finds the
      // application still preparing leaves shown undefined, and the next poll tries again.
      if (emptyLooks === 0 && !commands.includes('vrd-update-helper')) shown = await this.look().catch(() => undefined)
      // Five empty looks in a row mean that nothing runs any more. The result is then undefined,
      // and killDuringUpdate presses the launcher.
      return shown !== undefined || emptyLooks >= 5
    }
    await eventually('the installation to come to rest', isCalm, { everyMs: 200 })
    return shown
  }

  private look() {
    const describe = async (page: Page) => {
      const read = await page.evaluate(() => window.desktop.snapshot())
      // An account that is still being restored would look signed out, so this counts as no answer
      // yet.
      if (!read.ok || read.value.localStoragePreparing || read.value.account.status === 'restoring') return undefined
      const { version, account } = read.value
      // Sessions are asked for only when signed in. Exactly one is expected, the one that open
      // started.
      const hasItsWork = account.status === 'signed-in' && (await act(page, { kind: 'snapshot' })).sessions.length === 1
      return { version, hasItsWork }
    }
    // What is looked at may end in this moment, and then no window would ever come.
    return inWindow(this.installation, describe, { retries: 0 })
  }
}
