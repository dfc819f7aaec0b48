import { attachmentLimits, namingLeftOut } from '../../../common/files/index.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { Store } from '../../base/index.ts'
import { attachmentNameOf, readAttachment } from '../workbench/read-attachment.ts'
import type { WorkbenchStore } from '../workbench/workbench-store.ts'

/** Adds the files that were picked, pasted or dropped to the draft, one by one, up to the first that fails. */
export class AttachmentIntake extends Store<{ uploading: boolean }> {
  private readonly queue = new SerialQueue()
  private unfinished = 0
  /** Why a file was left out. The next upload clears the line that says so. */
  private refusal = ''

  constructor(private readonly workbench: WorkbenchStore) {
    super({ uploading: false })
  }

  async add(files: readonly File[]): Promise<void> {
    if (!this.workbench.selectedSession) return
    this.unfinished++
    this.set({ uploading: true })
    // What is pasted behind a message that is being sent belongs to the next one.
    const session = this.workbench.idle().then(() => this.workbench.selectedSession)
    await this.queue.run(async () => this.addInTurn(files, await session))
    if (this.refusal && !this.workbench.state.error) this.workbench.setError(this.refusal)
    this.unfinished--
    if (this.unfinished === 0) this.refusal = ''
    this.set({ uploading: this.unfinished > 0 })
  }

  private async addInTurn(files: readonly File[], sessionId: string | null): Promise<void> {
    for (const [index, file] of files.entries()) {
      if (sessionId && (await this.addOne(file, sessionId))) continue
      const { error } = this.workbench.state
      if (files.length > 1) this.workbench.setError(namingLeftOut(error, files.slice(index).map(attachmentNameOf)))
      this.refusal = this.workbench.state.error
      return
    }
  }

  private async addOne(file: File, sessionId: string): Promise<boolean> {
    if (file.size > attachmentLimits.fileBytes) return this.refuse('附件最多 20 MiB')
    const input = await readAttachment(file).catch(messageOf)
    if (typeof input === 'string') return this.refuse(input)
    // Reading takes a while, in which another request may have begun.
    await this.workbench.idle()
    return this.workbench.execute({ kind: 'attachment', sessionId, input })
  }

  private refuse(message: string): false {
    this.workbench.setError(message)
    return false
  }
}
