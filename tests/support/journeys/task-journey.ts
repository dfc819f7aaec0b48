import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createProject, signIn } from '../person.ts'
import { type Journey, startJourney } from './journey.ts'

export const weightsTable = 'sample,group,weight\na,control,21\nb,control,23\nc,dosed,28\nd,dosed,31\n'

/** Signed in on the home page, with a folder that holds one table and isn't a project yet. */
export async function aScientist(
  ...options: Parameters<typeof startJourney>
): Promise<{ journey: Journey; folder: string }> {
  const journey = await startJourney(...options)
  const folder = join(journey.installation.folder, '小鼠体重')
  await mkdir(folder)
  await writeFile(join(folder, 'weights.csv'), weightsTable)
  await signIn(journey.page, journey.services.trial)
  return { journey, folder }
}

/** Makes a project of a new folder, which it returns. */
export async function enterNewProject(journey: Journey, name: string): Promise<string> {
  const folder = join(journey.installation.folder, name)
  await mkdir(folder)
  await createProject(journey.page, folder)
  return folder
}

/** From the home page. */
export async function startTask(journey: Journey, folder: string, task: string): Promise<void> {
  await journey.control('textbox', '描述你的科研任务').fill(task)
  await journey.chooseFolder(folder, () => journey.control('button', '发送任务').click())
  await journey.page.locator('.vrd-turn').first().waitFor()
}

/** In a new session of the project that was used last. */
export async function startAnotherTask(journey: Journey, task: string): Promise<void> {
  await journey.control('button', '新建任务').click()
  await journey.control('textbox', '描述你的科研任务').fill(task)
  await journey.control('button', '发送任务').click()
  await journey.page.locator('.vrd-turn', { hasText: task }).first().waitFor()
}

/** From the sidebar, where its project may be folded. */
export async function openSession({ page }: Journey, title: string): Promise<void> {
  const folded = page.locator('.vrd-project-twist[aria-expanded="false"]')
  await page.locator('.vrd-project-twist').first().waitFor()
  while ((await folded.count()) > 0) await folded.first().click()
  await page.locator('.vrd-session-entry', { hasText: title }).first().click()
  await page.locator('.vrd-turn', { hasText: title }).first().waitFor()
}

export async function sendMessage({ page }: Journey, text: string): Promise<void> {
  const input = page.locator('.vrd-agent-composer textarea:enabled')
  await input.fill(text)
  await input.press('Enter')
}

export function untilTurnsEnded({ page }: Journey, count: number): Promise<void> {
  return page.locator(`#vrd-task-conversation .vrd-turn-timing-finished >> nth=${count - 1}`).waitFor()
}
