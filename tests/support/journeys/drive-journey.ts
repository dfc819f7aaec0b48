import type { Locator } from 'playwright-core'
import { vi } from 'vitest'
import { signIn } from '../person.ts'
import { driveContents } from '../services/drive-contents.ts'
import type { TestServices } from '../services.ts'
import { type Journey, startJourney } from './journey.ts'

/** Signed in, on the drive's page. `prepare` fills the drive before that. */
export async function aDriveUser(prepare?: (services: TestServices) => unknown): Promise<Journey> {
  const journey = await startJourney()
  prepare?.(journey.services)
  await signIn(journey.page, journey.services.trial)
  await openDrive(journey)
  return journey
}

export async function openDrive(journey: Journey): Promise<void> {
  await journey.page.locator('.sidebar').getByRole('button', { name: '云盘', exact: true }).click()
  await journey.page.getByText(/^\d+ 个项目/).waitFor()
}

/** Fills and reads an account's drive from the server's side. */
export function driveOf(services: TestServices, { id }: { id: number } = services.trial) {
  const drive = () => services.office.drive
  return {
    addFolder: (name: string, parentId?: string) => drive().folders.create(id, { name, parentId }).id,
    addFile: (name: string, content: string | Uint8Array, parentId?: string) =>
      drive().uploads.saveFile(id, { name, bytes: Buffer.from(content), parentId }).id,
    /** Every file's MD5, by its path. */
    digests: () =>
      Object.fromEntries(
        Object.entries(driveContents(services.office, id)).filter(([, content]) => content !== 'folder'),
      ),
  }
}

export function rowOf({ page }: Journey, name: string): Locator {
  return page.getByRole('row').filter({ has: page.getByText(name, { exact: true }) })
}

export function openRow(journey: Journey, name: string): Promise<void> {
  return rowOf(journey, name).getByRole('button', { name, exact: true }).click()
}

export async function chooseFromRowMenu(journey: Journey, name: string, entry: string): Promise<void> {
  await rowOf(journey, name).click({ button: 'right' })
  await press(journey.control('menuitem', entry))
}

/** A refresh disables most controls, and the feed may start one at any moment. So this looks and clicks in one step. */
export async function press(control: Locator): Promise<void> {
  const clickIfEnabled = (element: HTMLElement) => {
    const isEnabled = !element.matches(':disabled, [aria-disabled=true]')
    if (isEnabled) element.click()
    return isEnabled
  }
  await vi.waitUntil(() => control.evaluate(clickIfEnabled), 40_000)
}
