import { lstat, mkdir, readdir, realpath, rm, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { GiB } from '../../../lib/pure/sizes.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

interface DragAreaDependencies {
  root: string
  clock: Clock
  /** Whether another program may still be reading a file that was dragged from this folder. */
  isLeased(folder: string): boolean
}

export const largestAttachmentBytes = GiB
const areaLimitBytes = 2 * GiB
const longestIdleMs = 10 * 60_000

/** The private folders into which attachments are downloaded, one for each. */
export class DragArea {
  private readonly cleanups = new SerialQueue()
  /** The bytes reserved by each folder that is being filled. */
  private readonly filling = new Map<string, number>()
  /** Made since the last `retire`. */
  private readonly current = new Set<string>()
  private readonly retired = new Set<string>()

  constructor(private readonly dependencies: DragAreaDependencies) {}

  /** Makes a folder with room for so many bytes. It is removed again if `fill` fails. */
  async withNewFolder<T>(accountKey: string, sizeBytes: number, fill: (folder: string) => Promise<T>): Promise<T> {
    await this.cleanup()
    const folder = join(await this.realRoot(), sha256Hex(accountKey), newId())
    const usedBytes = await this.measure()
    const promisedBytes = [...this.filling.values()].reduce((sum, reserved) => sum + reserved, sizeBytes)
    if (sizeBytes > largestAttachmentBytes || usedBytes + promisedBytes > areaLimitBytes) {
      throw new DesktopError('DRAG_CACHE_FULL', '临时文件较多，请稍后再拖出。')
    }
    this.filling.set(folder, sizeBytes)
    this.current.add(folder)
    try {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      return await fill(folder)
    } catch (error) {
      await this.remove(folder)
      throw error
    } finally {
      this.filling.delete(folder)
    }
  }

  /** A folder goes ten minutes after its last use. */
  async markUsed(folder: string): Promise<void> {
    const now = new Date(this.dependencies.clock.now())
    await utimes(folder, now, now)
  }

  /** The folders made so far go with the next cleanup that finds them out of use. */
  retire(): void {
    for (const folder of this.current) this.retired.add(folder)
    this.current.clear()
  }

  cleanup(retireAll = false): Promise<void> {
    const { clock, isLeased } = this.dependencies
    return this.cleanups.run(async () => {
      for (const folder of await this.folders()) {
        const usedAt = (await unlessMissing(lstat(folder)))?.mtimeMs ?? 0
        const isDue = retireAll || this.retired.has(folder) || clock.now() - usedAt > longestIdleMs
        if (isDue && !this.filling.has(folder) && !isLeased(folder)) await this.remove(folder)
      }
    })
  }

  private async remove(folder: string): Promise<void> {
    await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
    this.current.delete(folder)
    this.retired.delete(folder)
  }

  private async measure(): Promise<number> {
    let totalBytes = 0
    for (const folder of await this.folders()) {
      for (const name of (await unlessMissing(readdir(folder))) ?? []) {
        const stats = await unlessMissing(lstat(join(folder, name)))
        if (stats?.isFile()) totalBytes += stats.size
      }
    }
    return totalBytes
  }

  private async folders(): Promise<string[]> {
    const accounts = await subfolders(await this.realRoot(), /^[0-9a-f]{64}$/)
    return (await Promise.all(accounts.map(account => subfolders(account, /^[0-9a-f-]{36}$/)))).flat()
  }

  private async realRoot(): Promise<string> {
    await mkdir(this.dependencies.root, { recursive: true, mode: 0o700 })
    return realpath(this.dependencies.root)
  }
}

async function subfolders(folder: string, nameForm: RegExp): Promise<string[]> {
  const entries = (await unlessMissing(readdir(folder, { withFileTypes: true }))) ?? []
  return entries.filter(entry => entry.isDirectory() && nameForm.test(entry.name)).map(({ name }) => join(folder, name))
}
