/*
 * Starts the application with its data on a small disk that is full or read-only, and expects a
 * box naming the folder and the remedy, an exit code of 1 and a normal start once the disk is
 * repaired.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { MiB } from '../../lib/pure/sizes.ts'
import { prepareJourney } from '../support/journeys/journey.ts'
import { smallDisk } from '../support/machine/small-disk.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

test.for([
  { trouble: 'fill', wasUsed: true, advice: '磁盘空间不足，请清理出一些空间后重试。' },
  { trouble: 'makeReadOnly', wasUsed: false, advice: '磁盘或文件夹为只读，请恢复写入权限后重试。' },
] as const)(
  'a start after $trouble says what to do, and the next one after the repair works',
  async (given, context) => {
    const disk = await smallDisk(context, 64 * MiB)
    const session = await temporaryFolder()
    const userData = join(disk.folder, 'user-data')
    // With a runtime folder of its own, the virelo- entries counted below can only come from this
    // run.
    const journey = await prepareJourney({ userData, env: { XDG_RUNTIME_DIR: session } })
    const passingFolders = async () => (await readdir(session)).filter(name => name.startsWith('virelo-'))
    if (given.wasUsed) {
      await journey.start()
      await journey.quit()
    }
    await disk[given.trouble]()

    const { exited } = journey.installation.launch()
    // The first entry is undefined until the folder appears, which keeps the wait going for up to
    // 40 seconds.
    await journey.findBrowser(join(session, await vi.waitUntil(async () => (await passingFolders())[0], 40_000)))
    const box = await journey.messageBox()
    expect(box.text).toContain(given.advice)
    expect(box.text).toContain(userData)
    await journey.picture(given.trouble, box.page)
    await box.press('退出')
    expect(await exited).toBe(1)
    expect(await passingFolders()).toEqual([])

    await disk.repair()
    await journey.start()
  },
)
