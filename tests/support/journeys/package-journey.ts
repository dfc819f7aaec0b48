import { expect, onTestFinished } from 'vitest'
import { chooseFromAccountMenu } from '../person.ts'
import { endApplication, Packages } from '../samples/packages.ts'
import { type Journey, prepareJourney } from './journey.ts'

/** That version, unpacked as a user would and not yet started. */
export async function aPackagedVersion(version: string) {
  const journey = await prepareJourney({ packaged: true })
  const packages = await Packages.build(journey.installation, journey.services.origin)
  const archive = await packages.pack(version)
  const target = await packages.install(archive)
  onTestFinished(() => endApplication(journey.installation))
  return { journey, packages, archive, target }
}

export async function openUpdatesPage(journey: Journey): Promise<void> {
  await chooseFromAccountMenu(journey.page, '版本更新')
  await journey.control('heading', 'Virelo Desktop').waitFor()
}

/** Waits until the helper has left the user in that version, and attaches to its window. */
export async function untilVersionRuns(journey: Journey, version: string): Promise<void> {
  async function shownVersion() {
    await journey.findWindow()
    const snapshot = await journey.page.evaluate(() => window.desktop.snapshot())
    return snapshot.ok && !snapshot.value.localStoragePreparing && snapshot.value.version
  }
  await expect.poll(shownVersion, { timeout: 120_000 }).toBe(version)
  await journey.untilReady()
}
