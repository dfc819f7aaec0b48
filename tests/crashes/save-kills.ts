import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { seededRandom } from '../support/random.ts'

export const savedName = 'notes.txt'

/** Long enough that a kill often falls into its writing. */
export const textNumber = (count: number) => `${count} 号样本\n`.repeat(40_000)

/** Kills the built `endless-saver.ts` again and again. Returns how often the file was neither the old text nor the new. */
export async function killWhileSaving(program: string, root: string, kills: number): Promise<number> {
  const random = seededRandom(kills)
  let faults = 0
  for (let round = 0; round < kills; round++) {
    await writeFile(join(root, savedName), textNumber(0))
    const child = spawn(process.execPath, [program, root], { stdio: ['ignore', 'pipe', 'inherit'] })
    const closed = once(child, 'close')
    let saves = 0
    for await (const _ of createInterface(child.stdout)) {
      saves++
      if (saves === 1) setTimeout(() => child.kill('SIGKILL'), random() * 60)
    }
    const [, signal] = await closed
    const text = await readFile(join(root, savedName), 'utf8')
    if (signal !== 'SIGKILL' || (text !== textNumber(saves) && text !== textNumber(saves + 1))) faults++
  }
  return faults
}
