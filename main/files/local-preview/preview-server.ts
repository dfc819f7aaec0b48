/*
 * Answers requests for a preview origin with files from one project folder. `create` checks the
 * HTML entry and makes the server; `response` then takes a request through path rules, opening,
 * admission and reading, and turns a failure into a refusal. Resources and small pages are read
 * whole against a byte budget, while an entry over 1 MiB is streamed. Since files can change at
 * any moment, the opened file is compared with its path before and after reading. `revoke` makes
 * later requests fail and ends open streams.
 */
import type { Stats } from 'node:fs'
import { type FileHandle, lstat, realpath } from 'node:fs/promises'
import { isAbsolute, join, relative, sep } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { openWithoutFollowing, readBounded } from '../../../lib/files/read-bounded.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import type { SiteRequest, SiteResponse } from '../../../shell/index.ts'
import { diskStampOf, isUnchanged } from '../actions/disk-stamp.ts'
import { withEntry } from '../guarded-path.ts'
import { previewLimitBytes } from '../read-file-bounded.ts'
import { Refusal, rangeResponse, refusalResponse, unsatisfiableResponse } from './preview-responses.ts'
import {
  type ByteRange,
  charsetOf,
  checkPreviewResourcePath,
  encodePath,
  findMediaType,
  isHtmlPath,
  isTextType,
  parseByteRange,
  pathBlockedError,
  resourceLimitBytes,
} from './resource-rules.ts'

export const previewScheme = 'vrd-preview'

/**
 * Requests being handled and streams still open count together.
 */
const maxInFlight = 16
const chunkBytes = 65_536

/** One request with the file that was opened for it. */
interface Resource {
  request: SiteRequest
  file: FileHandle
  /**
   * Taken from the open file, not its path; later checks compare against it.
   */
  status: Stats
  type: string
}

const expired = () => new Refusal('PREVIEW_EXPIRED', 410)

/** Serves one HTML file, and what it links to within its project, at an origin of its own. */
export class LocalHtmlPreviewServer {
  private readonly id = newId()
  readonly origin = `${previewScheme}://${this.id}`
  private revoked = false
  private inFlight = 0
  /**
   * Falls with the reads of `serveWhole` and isn't refilled; streams don't draw on it.
   */
  private budgetBytes = 256 * MiB
  /** For each open stream, the function that ends it. */
  private readonly streams = new Set<() => void>()

  private constructor(
    private readonly root: string,
    private readonly entry: string,
    private readonly approvedStamp: unknown,
  ) {}

  static async create(projectRoot: string, entryPath: unknown, confirmedStamp?: unknown) {
    if (!isTextBetween(entryPath, 1, 4096) || isAbsolute(entryPath)) throw pathBlockedError()
    // Encoding first lets a file name keep its percent sign: `50%.html` becomes `50%25.html` and
    // is decoded back.
    const entry = checkPreviewResourcePath(encodePath(entryPath))
    // Later paths are real ones too, so the comparison also works when the project is itself
    // reached through a link.
    const root = await realpath(projectRoot)
    const path = await realpath(join(root, entry))
    if (!entry || !isInside(root, path) || !isHtmlPath(path)) throw pathBlockedError()
    const status = await lstat(path)
    if (!status.isFile()) throw pathBlockedError()
    if (needsConfirmation(status, confirmedStamp)) {
      throw new DesktopError('LARGE_FILE_CONFIRMATION_REQUIRED', '文件超过 20 MiB 或已发生变化，请重新打开并确认。')
    }
    return new LocalHtmlPreviewServer(root, entry, confirmedStamp)
  }

  url(path = this.entry): string {
    return `${this.origin}/${encodePath(path)}`
  }

  /** The rule holds for the real path as well, so no link leads to a hidden name. */
  async pathFor(url: URL): Promise<{ relativePath: string; path: string }> {
    if (this.revoked || `${url.protocol}//${url.hostname}` !== this.origin) throw expired()
    if (url.username || url.password || url.port) throw pathBlockedError()
    const relativePath = checkPreviewResourcePath(url.pathname)
    const path = await realpath(join(this.root, relativePath))
    // On Windows the separator is a backslash, which the path rules refuse. For the project folder
    // itself this is empty, and so is refused below.
    const realRelativePath = relative(this.root, path).replaceAll(sep, '/')
    if (!isInside(this.root, path) || !checkPreviewResourcePath(encodePath(realRelativePath))) throw pathBlockedError()
    return { relativePath, path }
  }

  response(request: SiteRequest): Promise<SiteResponse> {
    // Covers failures until the response is handed over. A stream that fails later throws to
    // whoever reads it.
    return this.serve(request).catch(failure => refusalResponse(failure, request.method))
  }

  revoke(): void {
    // The flag stops requests under way at their next check; the loop closes files of streams that
    // may have no reader.
    this.revoked = true
    for (const end of this.streams) end()
  }

  private async serve(request: SiteRequest): Promise<SiteResponse> {
    if (this.revoked) throw expired()
    if (request.method !== 'GET' && request.method !== 'HEAD') throw new Refusal('METHOD_BLOCKED', 405)
    // Nothing is awaited between this test and the increment, so two requests can't both take the
    // last place.
    if (this.inFlight + this.streams.size >= maxInFlight) throw new Refusal('RESOURCE_BUSY', 429)
    this.inFlight++
    let file: FileHandle | undefined
    try {
      const { relativePath, path } = await this.pathFor(new URL(request.url))
      // Judged by the real path: a link named `a.png` that leads to `a.pdf` is refused.
      const type = findMediaType(path)
      if (!type) throw new Refusal('TYPE_BLOCKED', 415)
      file = await withEntry({ path }, openWithoutFollowing)
      const resource = { request, file, type, status: await file.stat() }
      const isEntry = relativePath === this.entry
      await this.admit(resource, isEntry)
      if (!isEntry || resource.status.size <= MiB) return await this.serveWhole(resource)
      const response = await this.serveStream(resource)
      // The stream closes it.
      if (response.body) file = undefined
      return response
    } finally {
      // An open stream is in `streams` by now, so it keeps its place.
      this.inFlight--
      await file?.close()
    }
  }

  private async admit(resource: Resource, isEntry: boolean): Promise<void> {
    const { status, type } = resource
    if (!status.isFile() || !(await this.isStillAtPath(resource))) throw new Refusal('PATH_CHANGED', 403)
    // Asked again for each request, as the entry may have changed since `create`. The entry has no
    // fixed size limit, just this confirmation.
    if (isEntry && needsConfirmation(status, this.approvedStamp))
      throw new Refusal('LARGE_FILE_CONFIRMATION_REQUIRED', 409)
    if (!isEntry && status.size > resourceLimitBytes(type)) throw new Refusal('RESOURCE_TOO_LARGE', 413)
  }

  private async serveWhole(resource: Resource): Promise<SiteResponse> {
    const { request, status, type } = resource
    // Text is read in full even for HEAD or a range, because its length in UTF-8, to which the
    // range applies, is known only after conversion.
    const text = isTextType(type) ? toUtf8(await this.read(resource, { start: 0, end: status.size - 1 })) : undefined
    // Zero is a valid length here: a file with nothing but a byte order mark has 2 bytes on disk
    // and none as text.
    const size = text?.length ?? status.size
    const range = parseByteRange(request.headers.range, size)
    if (!range) return unsatisfiableResponse(size)
    const response = rangeResponse(text ? `${type}; charset=utf-8` : type, range, size)
    if (request.method === 'GET') {
      response.body = text?.subarray(range.start, range.end + 1) ?? (await this.read(resource, range))
    }
    // Comes after the reading, so a body mixed from two versions isn't sent.
    await this.checkUnchanged(resource)
    return response
  }

  private async serveStream(resource: Resource): Promise<SiteResponse> {
    const { request, file, status, type } = resource
    // A stream sends the bytes as they are on disk, so the charset is declared instead of
    // converted. Two bytes are enough to see the mark.
    const charset = charsetOf((await file.read(Buffer.alloc(2), 0, 2, 0)).buffer)
    const range = parseByteRange(request.headers.range, status.size)
    if (!range) return unsatisfiableResponse(status.size)
    const response = rangeResponse(`${type}; charset=${charset}`, range, status.size)
    if (request.method === 'HEAD') return response
    // An abort or `revoke` may have come during the awaits above, and a listener added after an
    // abort isn't called. From here to the registration nothing is awaited.
    this.checkWanted(resource)
    // A generator that nobody starts never runs its `finally`, so an abort and `revoke` end it from outside.
    const end = () => {
      // Abort, `revoke` and the end of the stream can all call this; `delete` is true just once,
      // so the file is closed once.
      if (this.streams.delete(end)) file.close().catch(() => {})
    }
    this.streams.add(end)
    request.signal.addEventListener('abort', end)
    return { ...response, body: this.stream(resource, range, end) }
  }

  private async *stream(resource: Resource, range: ByteRange, end: () => void): AsyncIterable<Uint8Array> {
    try {
      yield* this.chunks(resource, range)
      // The bytes are already out, so a change makes the body fail instead of ending normally.
      await this.checkUnchanged(resource)
    } finally {
      end()
    }
  }

  private read(resource: Resource, range: Pick<ByteRange, 'start' | 'end'>): Promise<Buffer> {
    const length = range.end - range.start + 1
    if (length > this.budgetBytes) throw new Refusal('BUDGET_EXCEEDED', 429)
    // Taken before reading and not given back if the read fails. Parallel requests therefore can't
    // spend the same bytes.
    this.budgetBytes -= length
    return readBounded(this.chunks(resource, range), length)
  }

  private async *chunks(
    resource: Resource,
    { start, end }: Pick<ByteRange, 'start' | 'end'>,
  ): AsyncIterable<Uint8Array> {
    for (let position = start; position <= end; ) {
      // `end` may have closed the file while the reader was busy; this reports the expiry before a
      // read can fail on it.
      this.checkWanted(resource)
      const length = Math.min(chunkBytes, end - position + 1)
      const { buffer, bytesRead } = await resource.file.read(Buffer.alloc(length), 0, length, position)
      this.checkWanted(resource)
      // No bytes before the expected end means that the file got shorter.
      if (bytesRead === 0) throw new Refusal('PATH_CHANGED', 409)
      position += bytesRead
      yield buffer.subarray(0, bytesRead)
    }
  }

  private checkWanted({ request }: Resource): void {
    if (this.revoked || request.signal.aborted) throw expired()
  }

  private async checkUnchanged(resource: Resource): Promise<void> {
    this.checkWanted(resource)
    // A file replaced by renaming leaves the opened one as it was, so the path has to be compared
    // as well.
    const holds = isUnchanged(resource.status, await resource.file.stat()) && (await this.isStillAtPath(resource))
    if (!holds) throw new Refusal('PATH_CHANGED', 409)
  }

  private async isStillAtPath({ request, status }: Resource): Promise<boolean> {
    // Runs the path rules again. A link put in the file's place is seen as itself, with another
    // inode.
    const now = await lstat((await this.pathFor(new URL(request.url))).path)
    return now.dev === status.dev && now.ino === status.ino
  }
}

const needsConfirmation = (status: Stats, stamp: unknown) =>
  status.size > previewLimitBytes && stamp !== diskStampOf(status)

function toUtf8(bytes: Buffer): Buffer {
  try {
    // The decoder drops the byte order mark, and `fatal` makes it throw on bad bytes rather than
    // replace them.
    return Buffer.from(new TextDecoder(charsetOf(bytes), { fatal: true }).decode(bytes))
  } catch {
    throw new Refusal('ENCODING_UNSUPPORTED', 415)
  }
}
