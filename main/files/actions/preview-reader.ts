/*
 * Builds the preview of a file, from memory if its disk stamp is unchanged. Otherwise a large file
 * first needs a confirmation, then a sequence host may take the file over, and a large file may be
 * answered with a short description. What remains is read whole, converted if it is an Office
 * file, and remembered if it is small enough. The status taken at the start runs through all these
 * steps, and later ones compare the disk with it.
 */
import type { Stats } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { basename } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { type PreviewFile, type ProjectPreviewFile, sequenceFormatOf } from '../../../common/files/index.ts'
import { openWithoutFollowing } from '../../../lib/files/read-bounded.ts'
import { dropOldest } from '../../../lib/pure/ring.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { buildPreviewFile, hasUtf16Mark, strictTextLimitBytes } from '../build-preview-file.ts'
import { type GuardedPath, notRegularFileError, withEntry } from '../guarded-path.ts'
import { type ConvertOffice, officeFormatOf } from '../office-format.ts'
import { previewLimitBytes, readFileBounded } from '../read-file-bounded.ts'
import type { GrantSequencePreview } from '../sequences/sequence-preview-host.ts'
import { diskStampOf, isUnchanged } from './disk-stamp.ts'

export interface PreviewReaderDependencies {
  /** Another value means another account, or another sign-in. */
  generation?(): unknown
  /** Returns a PDF. */
  office?: ConvertOffice
  /** Without it, a sequence file is read like any other, but can't be edited. */
  previewSequence?: GrantSequencePreview
}

interface ReadRequest {
  path: string
  confirmedLargeFileStamp?: string
  includeSource?: boolean
}

interface FoundFile {
  name: string
  /** As the request words it. */
  path: string
  pinnedPath: string
  status: Stats
}

const headBytes = 65_536
const cachedPreviews = 3
/**
 * Counted in characters of the data URL, not in bytes of the file.
 */
const maxCachedDataUrlLength = 40 * MiB

/** Reads a project's file for the window, and a large one only after the user has confirmed it as it is now. */
export class PreviewReader {
  /**
   * Holds the stamp that was confirmed for each key. Once the file changes, the stamps differ and
   * the question is asked again.
   */
  private readonly approvals = new Map<string, string>()
  private readonly previews = new Map<string, ProjectPreviewFile>()

  constructor(private readonly dependencies: PreviewReaderDependencies) {}

  read(guarded: GuardedPath, request: ReadRequest): Promise<ProjectPreviewFile> {
    // The generation is part of the key, so a new sign-in gets neither the previews nor the
    // approvals of the one before.
    const key = `${this.dependencies.generation?.()}:${guarded.path}`
    return withEntry(guarded, async pinnedPath => {
      const status = await lstat(pinnedPath)
      if (!status.isFile()) throw notRegularFileError()
      const file = { name: basename(guarded.path), path: request.path, pinnedPath, status }
      const stamp = diskStampOf(status)
      const cached = this.previews.get(key)
      // Through a link, or from a project within another, one file has several paths.
      if (cached?.diskStamp === stamp) return { ...cached, path: file.path }

      const isLarge = status.size > previewLimitBytes
      // A confirmation counts only for the stamp the user was shown. Later reads of the unchanged
      // file need not repeat it.
      if (isLarge && request.confirmedLargeFileStamp === stamp) this.approvals.set(key, stamp)
      if (isLarge && this.approvals.get(key) !== stamp) {
        return { ...unread(file), version: '', requiresLargeFileConfirmation: true }
      }
      // Only whole reads are remembered. A granted sequence or a brief description is made anew
      // each time.
      const brief = (await this.grant(file)) ?? (isLarge && (await describeLargeFile(file, request)))
      return brief || this.remember(key, await this.readWhole(file))
    })
  }

  private async grant({ name, path, pinnedPath, status }: FoundFile) {
    const granted = await this.dependencies.previewSequence?.(name, pinnedPath, path)
    if (!granted?.sequence) return undefined
    return { ...granted, version: granted.sequence.version, diskStamp: diskStampOf(status), editable: false }
  }

  private async readWhole(file: FoundFile): Promise<ProjectPreviewFile> {
    const { name, path, pinnedPath, status } = file
    // No limit is needed here, because a file above the preview limit gets this far only with an
    // approval.
    const bytes = await readFileBounded(pinnedPath, Number.POSITIVE_INFINITY)
    const format = officeFormatOf(name)
    const preview = format ? await this.convert(file, bytes, format) : buildPreviewFile(name, bytes, path)
    // A change during the read or the conversion would join the old stamp to newer bytes, and the
    // cache would then go on serving the mismatch.
    if (!isUnchanged(status, await lstat(pinnedPath)))
      throw new DesktopError('FILE_CHANGED', '文件正在更新，请稍后重试。')
    // Matches what `saveText` accepts: it refuses sequence files and longer texts. It also writes
    // UTF-8, so a file marked as UTF-16 would change its encoding on saving.
    const isPlainText = ['text', 'csv'].includes(preview.kind) && !format && !sequenceFormatOf(name)
    return {
      ...preview,
      size: status.size,
      version: sha256Hex(bytes),
      diskStamp: diskStampOf(status),
      sourceDeferred: false,
      editable: isPlainText && !hasUtf16Mark(bytes) && bytes.length <= strictTextLimitBytes,
    }
  }

  private async convert({ name, path }: FoundFile, bytes: Uint8Array, format: string): Promise<PreviewFile> {
    const { office } = this.dependencies
    if (!office) throw new DesktopError('OFFICE_UNAVAILABLE', '本地 Office 预览组件尚未就绪。')
    // `format` is set last, so the preview of the converted PDF still names the Office format it
    // came from.
    const preview = { ...buildPreviewFile(name, await office(name, bytes), path), format }
    return format === 'PPTX' ? preview : { ...preview, notice: '本地只读预览；原文件保持不变。' }
  }

  private remember(key: string, preview: ProjectPreviewFile): ProjectPreviewFile {
    const { size = 0, dataURL = '' } = preview
    // An approved large file is therefore read from disk again each time, rather than held in
    // memory.
    if (size <= previewLimitBytes && dataURL.length <= maxCachedDataUrlLength) this.previews.set(key, preview)
    dropOldest(this.previews, cachedPreviews)
    return preview
  }
}

/**
 * No bytes are hashed here, so the disk stamp serves as the version.
 */
function unread({ name, path, status }: FoundFile): ProjectPreviewFile {
  const diskStamp = diskStampOf(status)
  return { name, path, size: status.size, text: '', kind: 'text', version: diskStamp, diskStamp, editable: false }
}

/** Returns nothing for a file that must be read whole. */
async function describeLargeFile(file: FoundFile, request: ReadRequest): Promise<ProjectPreviewFile | undefined> {
  // The source of a large HTML page is left out until a request asks for it with `includeSource`.
  if (/\.html?$/i.test(file.name) && !request.includeSource) return { ...unread(file), sourceDeferred: true }
  if (officeFormatOf(file.name)) return undefined
  const head = await readHead(file)
  // A head that is cut within a character doesn't decode either, so only a zero byte proves anything.
  const isBinary = head.includes(0) && buildPreviewFile(file.name, head).kind === 'binary'
  return isBinary ? { ...unread(file), kind: 'binary' } : undefined
}

async function readHead({ pinnedPath, status }: FoundFile): Promise<Buffer> {
  const handle = await openWithoutFollowing(pinnedPath)
  try {
    // The path was looked at before it was opened, so the open file is compared with that earlier
    // status.
    if (!isUnchanged(status, await handle.stat())) throw new DesktopError('FILE_CHANGED', '文件已变化，请重新打开。')
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(headBytes), 0, headBytes, 0)
    // The buffer starts out filled with zeros. If a short file's unused rest were kept, the search
    // for a zero byte would take text for binary.
    return buffer.subarray(0, bytesRead)
  } finally {
    await handle.close()
  }
}
