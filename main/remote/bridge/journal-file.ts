import { readFile } from 'node:fs/promises'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { remoteDisabled } from '../workspace/remote-access.ts'

/** The record of what a host has begun. One that can't be read is never replaced: all in it would be done again. */
export class JournalFile {
  private readonly writes = new SerialQueue()
  private isClosed = false

  constructor(private readonly path: string) {}

  /** Returns nothing for a missing file. */
  async read(): Promise<unknown> {
    const text = await unlessMissing(readFile(this.path, 'utf8'))
    return text === undefined ? undefined : JSON.parse(text)
  }

  /** Refused after `close`, since the host that follows has read the file by then and writes it too. */
  async write(journal: object): Promise<void> {
    if (this.isClosed) throw remoteDisabled()
    const text = JSON.stringify(journal)
    await this.writes.run(() => writeAtomic(this.path, text))
  }

  close(): Promise<void> {
    this.isClosed = true
    return this.writes.idle()
  }
}
