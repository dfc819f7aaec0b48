/*
 * Keeps sealed files in one folder, with their sizes and times in memory. The first call that
 * needs the list reads the folder, and later writes, moves and removals keep the map in step with
 * the disk. Going over a limit deletes nothing by itself: the caller asks for the surplus and
 * removes it.
 */
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { readSealedJson, type Sealer, writeSealedJson } from '../../../lib/files/sealed-store.ts'
import type { Clock } from '../../../lib/pure/clock.ts'

interface BatchFolderDependencies {
  path: string
  sealer: Sealer
  clock: Clock
  limitBytes: number
  mostFiles: number
}

interface FileFacts {
  sizeBytes: number
  writtenAt: number
}

const keptMs = 7 * 24 * 60 * 60_000

/** Sealed files within limits of size, number and age. It has one writer, so the folder is listed only once. */
export class BatchFolder {
  private files: Map<string, FileFacts> | undefined

  constructor(private readonly dependencies: BatchFolderDependencies) {}

  /** Oldest first. */
  async names(): Promise<string[]> {
    return [...(await this.listed()).keys()]
  }

  read(name: string): Promise<unknown> {
    return readSealedJson(this.pathOf(name), this.dependencies.sealer, this.dependencies.limitBytes)
  }

  async write(name: string, content: object): Promise<void> {
    const { sealer, clock } = this.dependencies
    const files = await this.listed()
    // The entry is set only after the file has been written, so a failed write leaves the list as
    // it was.
    files.set(name, { sizeBytes: await writeSealedJson(this.pathOf(name), sealer, content), writtenAt: clock.now() })
  }

  async moveTo(other: BatchFolder, name: string): Promise<void> {
    const files = await this.listed()
    // Both folders are listed before the rename, and both maps change after it, so a failed rename
    // leaves them true to the disk. A name that isn't listed is ignored.
    const otherFiles = await other.listed()
    const facts = files.get(name)
    if (!facts) return
    await rename(this.pathOf(name), other.pathOf(name))
    files.delete(name)
    otherFiles.set(name, facts)
  }

  async remove(name: string): Promise<void> {
    await rm(this.pathOf(name), { force: true })
    this.files?.delete(name)
  }

  /** The files that must go for the rest to be within the limits. */
  async surplus(): Promise<string[]> {
    const { limitBytes, mostFiles, clock } = this.dependencies
    const files = [...(await this.listed())]
    let bytes = files.reduce((sum, [, { sizeBytes }]) => sum + sizeBytes, 0)
    const names: string[] = []
    // Goes from the oldest on and recounts after each file it picks. With a limit of 100 bytes and
    // sizes of 60, 50 and 40, the first goes, 90 remain, and the others stay. A file older than
    // seven days goes whatever the totals are.
    for (const [name, { sizeBytes, writtenAt }] of files) {
      if (clock.now() - writtenAt <= keptMs && bytes <= limitBytes && files.length - names.length <= mostFiles) continue
      names.push(name)
      bytes -= sizeBytes
    }
    return names
  }

  private async listed(): Promise<Map<string, FileFacts>> {
    if (this.files) return this.files
    await mkdir(this.dependencies.path, { recursive: true, mode: 0o700 })
    const found: [string, FileFacts][] = []
    for (const name of await readdir(this.dependencies.path)) {
      // Every batch has a new name, so nothing would ever overwrite what a crash has left half written.
      if (name.endsWith('.encrypted.tmp')) await this.remove(name)
      if (!name.endsWith('.encrypted')) continue
      const { size, mtimeMs } = await stat(this.pathOf(name))
      found.push([name, { sizeBytes: size, writtenAt: mtimeMs }])
    }
    // Set only when the whole folder has been read, so a listing that fails is tried again by the
    // next call.
    this.files = new Map(found.sort(([, one], [, other]) => one.writtenAt - other.writtenAt))
    return this.files
  }

  private pathOf(name: string): string {
    return join(this.dependencies.path, name)
  }
}
