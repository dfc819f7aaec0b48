/*
 * Prepares a message's attachment as a local file that can be dragged out. `prepare` asks the
 * service for the message, reads the attachment's reference from it, and returns a remembered copy
 * if that is still intact; otherwise it downloads into a new folder of the drag area. The
 * identity's fence is checked after the waits on the service, so work for a former account doesn't
 * go on. The map remembers copies only: forgetting one leaves its file alone.
 */
import { createHash } from 'node:crypto'
import { open, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { attachmentFileName } from '../../../common/attachment-file-name.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { Fence } from '../../../common/fence.ts'
import { keepNewest } from '../../../lib/pure/ring.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import type { AccountServices } from '../../account/index.ts'
import { fileIdentity } from '../../core/index.ts'
import {
  type AttachmentReference,
  contextPath,
  readAttachmentReference,
  readFileMessage,
} from './attachment-reference.ts'
import { type DragArea, largestAttachmentBytes } from './drag-area.ts'
import { type AttachmentSource, isOfMessage } from './drag-source.ts'
import { fileChanged, type PreparedDragFile, recheck } from './prepared-file.ts'

/** For whom a file is prepared. The fence and the signal both tell when that has ended. */
export interface DragIdentity {
  /** Equal for equal identities. */
  key: string
  accountKey: string
  revision: number
  fence: Fence
  signal: AbortSignal
}

export interface AttachmentRequests {
  businessRequests: Pick<AccountServices['businessRequests'], 'businessRequest'>
  collaborationRequests: Pick<AccountServices['collaborationRequests'], 'collaborationFileTransfer'>
}

interface AttachmentCopiesDependencies extends AttachmentRequests {
  area: DragArea
  onMessageGone(messageId: string): void
}

/**
 * A passive request gets no file above this size; it fails with `DRAG_DEFERRED` instead.
 */
const largestPassiveBytes = 8 * MiB
const mostRemembered = 500

/** Downloads the attachments of messages into the drag area, and uses a copy again while it is intact. */
export class AttachmentCopies {
  private readonly copies = new Map<string, PreparedDragFile>()

  constructor(private readonly dependencies: AttachmentCopiesDependencies) {}

  /** The service is asked each time, since the message may have been recalled. */
  async prepare(source: AttachmentSource, identity: DragIdentity, passive: boolean): Promise<PreparedDragFile> {
    const { businessRequests, area, onMessageGone } = this.dependencies
    const { fence, revision } = identity
    const reply = await fence.after(
      businessRequests.businessRequest({ method: 'GET', path: contextPath(source), revision }),
    )
    const message = readFileMessage(reply, source.messageId, () => onMessageGone(source.messageId))
    const reference = readAttachmentReference(message, source)
    // An undeclared size counts as the largest allowed. A passive request is then judged by that
    // figure too.
    const { downloadPath, sizeBytes = largestAttachmentBytes, sha256 } = reference
    if (passive && sizeBytes > largestPassiveBytes) throw new DesktopError('DRAG_DEFERRED', '拖动前将准备文件。')

    // The key holds all that the service declares of the content, so a changed size, digest or
    // path leads to a new download. The identity's key keeps the copies of different accounts
    // apart.
    const key = JSON.stringify([identity.key, source, downloadPath, sizeBytes, sha256])
    const known = this.copies.get(key)
    // The file may have been changed or removed on disk since it was made, so a remembered copy is
    // rechecked before use.
    if (known && (await isIntact(known))) return known
    const copy = await area.withNewFolder(identity.accountKey, sizeBytes, async folder => {
      const name = await this.download(reference, folder, identity)
      const path = join(folder, name)
      await area.markUsed(folder)
      // The stamp is taken after the rename, from the finished file, as the state to compare with
      // later.
      return { path, name, source, stamp: await fence.after(fileIdentity(path)) }
    })
    // The map keeps at most 500 copies. One that drops out is merely downloaded again when asked
    // for.
    keepNewest(this.copies, key, copy, mostRemembered)
    return copy
  }

  forgetMessage(messageId: string): void {
    // Deleting the current entry while iterating over a Map is allowed and skips none of the
    // others.
    for (const [key, { source }] of this.copies) {
      if (isOfMessage(source, messageId)) this.copies.delete(key)
    }
  }

  forgetAll(): void {
    this.copies.clear()
  }

  /** Returns the name that the file has got. */
  private async download(reference: AttachmentReference, folder: string, identity: DragIdentity): Promise<string> {
    // Here the size stays undefined when it was not declared, unlike in `prepare`, so that no
    // check compares with an assumed one.
    const { downloadPath, sizeBytes, sha256, fallbackName } = reference
    const { fence, revision, signal } = identity
    const partial = join(folder, '.partial')
    const hash = createHash('sha256')
    let receivedBytes = 0
    // `wx` fails if the file exists already, and the mode lets only its owner read and write it.
    const file = await open(partial, 'wx', 0o600)
    async function consume(chunk: Uint8Array) {
      fence.check()
      receivedBytes += chunk.length
      // Stops the transfer at the first chunk that goes over the declared size, before that chunk
      // is written.
      if (sizeBytes !== undefined && receivedBytes > sizeBytes) throw fileChanged('附件大小已变化。')
      hash.update(chunk)
      await file.writeFile(chunk)
    }
    let name: string
    try {
      const transfer = this.dependencies.collaborationRequests.collaborationFileTransfer(downloadPath, {
        revision,
        signal,
        consume,
      })
      name = attachmentFileName((await fence.after(transfer)).disposition, fallbackName)
      const digest = hash.digest('hex')
      // A value that was not declared is compared with itself and passes. With 10 bytes declared,
      // 9 received fail here, while 11 were stopped in `consume`.
      if ((sizeBytes ?? receivedBytes) !== receivedBytes || (sha256 ?? digest) !== digest) {
        throw fileChanged('附件完整性校验失败，请重试。')
      }
      await file.sync()
    } finally {
      // Closes the file on failure too, and before the rename.
      await file.close()
    }
    // The final name appears only once the content is complete, checked and synced, so a broken
    // download never carries it.
    await rename(partial, join(folder, name))
    return name
  }
}

/**
 * A recheck that fails for any reason counts as not intact, so `prepare` downloads again instead
 * of failing.
 */
function isIntact(copy: PreparedDragFile): Promise<boolean> {
  return recheck(copy).then(
    () => true,
    () => false,
  )
}
