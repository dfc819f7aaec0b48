import { existsSync, renameSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { HttpRefusal } from '../../../http/http-refusal.ts'
import type { Attachment, Attachments } from '../attachments.ts'
import { officeName } from '../file-kinds.ts'
import { archiveListingType, findArchiveFormat, listArchive } from './archive-listing.ts'
import { convertToPdf, findOfficeProgram } from './office-pdf.ts'
import { drawPreview } from './picture-preview.ts'

interface Previewer {
  type: string
  make(file: string): Promise<Uint8Array>
}

/** The window shows these from the original when it opens them, so their preview only stands in a message. */
const thumbnailEdgePixels = 960
/** Of a TIFF the preview is all that the window can show. */
const fullEdgePixels = 4096

/** Makes a file's preview when it is first asked for, and keeps it beside the file. */
export class Previews {
  private readonly officeProgram = findOfficeProgram()
  private readonly running = new Map<string, Promise<Uint8Array>>()

  constructor(private readonly dependencies: { attachments: Attachments }) {}

  canMake(attachment: Attachment): boolean {
    return this.findPreviewer(attachment) !== undefined
  }

  /** Nothing for a kind of file that has none; a damaged file is refused. */
  async find(attachment: Attachment): Promise<{ type: string; bytes: Uint8Array } | undefined> {
    const previewer = this.findPreviewer(attachment)
    if (!previewer) return undefined
    const kept = this.dependencies.attachments.previewPathOf(attachment)
    return {
      type: previewer.type,
      bytes: await (existsSync(kept) ? readFile(kept) : this.makeOnce(attachment, previewer)),
    }
  }

  private makeOnce(attachment: Attachment, previewer: Previewer): Promise<Uint8Array> {
    const { id } = attachment
    const making = this.running.get(id) ?? this.make(attachment, previewer).finally(() => this.running.delete(id))
    this.running.set(id, making)
    return making
  }

  private async make(attachment: Attachment, previewer: Previewer): Promise<Uint8Array> {
    const { attachments } = this.dependencies
    const file = attachments.pathOf(attachment)
    const kept = attachments.previewPathOf(attachment)
    const bytes = await previewer.make(file).catch((error: Error) => {
      throw new HttpRefusal(422, 'PREVIEW_FAILED', '文件无法预览，可能已损坏。', { detail: { reason: error.message } })
    })
    // After a recall meanwhile, nothing of the file may come back to the disk.
    if (existsSync(file)) {
      writeFileSync(`${kept}.partial`, bytes, { mode: 0o600 })
      renameSync(`${kept}.partial`, kept)
    }
    return bytes
  }

  private findPreviewer({ name, mediaType }: Attachment): Previewer | undefined {
    const { officeProgram } = this
    const archiveFormat = findArchiveFormat(name)
    if (archiveFormat) return { type: archiveListingType, make: file => listArchive(file, name, archiveFormat) }
    if (/\.tiff?$/i.test(name)) return { type: 'image/webp', make: file => drawPreview(file, fullEdgePixels) }
    if (/^image\/(png|jpeg|webp|gif|avif)$/.test(mediaType)) {
      return { type: 'image/webp', make: file => drawPreview(file, thumbnailEdgePixels) }
    }
    const extension = officeName.exec(name)?.[0]
    if (!extension || !officeProgram) return undefined
    return { type: 'application/pdf', make: file => convertToPdf(officeProgram, file, extension) }
  }
}
