/*
 * Drops a large file into the editor and reports two costs for the main process: its longest busy
 * stretch and the growth of its memory at the peak. Both are measured over the same work, one
 * inside the other. A bare call with as many bytes is timed afterwards and taken off the stretch.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { MiB } from '../../../lib/pure/sizes.ts'
import { dropFiles } from '../../support/person.ts'
import type { Figure } from '../measuring/figure.ts'
import { longestStretchMs } from '../measuring/main-thread.ts'
import { peakGrowthMb } from '../measuring/process-costs.ts'
import type { Scene } from './scene.ts'

export async function* attaching({ reader, aFriend }: Scene): AsyncIterable<Figure> {
  const { page, installation, run } = reader
  const path = join(installation.folder, 'reads.bam')
  const sizeBytes = 128 * MiB
  await writeFile(path, Buffer.alloc(sizeBytes, 'ATGC'))
  aFriend('苏禾', 1)
  await reader.open('苏禾')
  let attachMs = 0
  const grownMb = await peakGrowthMb(run, async () => {
    attachMs = await longestStretchMs(installation, run, async () => {
      await dropFiles(reader.editor, [path])
      await reader.editor.getByText('reads.bam').waitFor()
      // Work may go on after the name shows, so both measurements stay open for it.
      await sleep(5000)
    })
  })
  // It is refused at once, so all that it costs is its way over the bridge.
  const bareMs = await longestStretchMs(installation, run, async () => {
    await page.evaluate(async size => void (await window.desktop.copyText(new Uint8Array(size) as never)), sizeBytes)
  })
  yield {
    name: "attaching 128 MiB: the main thread's longest stretch above a bare call's",
    value: attachMs - bareMs,
    unit: 'ms',
    goal: { atMost: 100 },
  }
  // Growth comes in units of a million bytes: 268 MB against the file's 134,217,728 bytes is about
  // 2 times.
  yield {
    name: "the main process's growth, against the file",
    value: (grownMb * 1e6) / sizeBytes,
    unit: 'times',
    goal: { atMost: 4 },
  }
}
