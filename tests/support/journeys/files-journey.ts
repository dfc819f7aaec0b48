/*
 * Starts a task in a folder that already holds the given files, waits for its first turn to end
 * and then opens the files view, where `openFile` clicks an entry by its exact path.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Journey } from './journey.ts'
import { aScientist, startTask, untilTurnsEnded } from './task-journey.ts'

/** With the project's files on the screen. */
export async function aProjectWith(
  files: Record<string, string | Buffer>,
): Promise<{ journey: Journey; folder: string }> {
  const { journey, folder } = await aScientist()
  // No subfolder is created, so a name containing one fails unless it exists.
  for (const [name, content] of Object.entries(files)) await writeFile(join(folder, name), content)
  await startTask(journey, folder, '你好')
  await untilTurnsEnded(journey, 1)
  await journey.control('button', '文件').click()
  return { journey, folder }
}

export const openFile = ({ page }: Journey, path: string) => page.locator(`[data-file-path="${path}"]`).click()
