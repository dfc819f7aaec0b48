import { attachmentLimits, namingLeftOut } from '../../../common/files/index.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { Store } from '../../base/index.ts'
import { attachmentNameOf, readAttachment } from '../workbench/read-attachment.ts'
import type { WorkbenchStore } from '../workbench/workbench-store.ts'

/** Adds the files that were picked, pasted or dropped to the draft, one by one, up to the first that fails. */
export class AttachmentIntake extends Store<{ uploading: boolean }> {
  constructor(private readonly workbench: WorkbenchStore) {
    super({ uploading: false })
  }

  async add(files: readonly File[]): Promise<void> {
    if (!this.workbench.selectedSession || this.state.uploading) return
    this.set({ uploading: true })
    // What is pasted behind a message that is being sent belongs to the next one.
    await this.workbench.idle()
    const sessionId = this.workbench.selectedSession
    for (const [index, file] of files.entries()) {
      if (sessionId && (await this.addOne(file, sessionId))) continue
      const { error } = this.workbench.state
      if (files.length > 1) this.workbench.setError(namingLeftOut(error, files.slice(index).map(attachmentNameOf)))
      break
    }
    this.set({ uploading: false })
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
