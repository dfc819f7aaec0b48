/*
 * Keeps up to eight announced uploads, each with a file in the staging folder. The calls go in
 * order: begin creates the file and gives its token, chunk appends to it, and upload sends it once
 * complete. Only one step at a time may work on an upload. Every end, be it success, failure to
 * send, cancelling, expiry or a change of account, goes through the same removal, which aborts the
 * request and deletes the file.
 */
import { openAsBlob } from 'node:fs'
import { mkdir, open, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ResourceTransferAnswers as Answers } from '../../../common/drive/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { AccountServices } from '../../account/index.ts'
import type { TransferAccount } from './transfer-account.ts'
import type { AnnouncedUpload } from './transfer-rules.ts'

export interface StagedUploadsDependencies extends Pick<AccountServices, 'libraryRequests'> {
  stagingRoot: string
}

interface StagedUpload extends AnnouncedUpload {
  readonly token: string
  readonly path: string
  /**
   * The account revision that began the upload; no other one can use its token.
   */
  readonly revision: number
  readonly controller: AbortController
  readonly cancelExpiry: () => void
  /**
   * Also the offset at which the next chunk must start.
   */
  received: number
  /** A chunk is being written, or the file is being sent. */
  busy: boolean
}

const uploadsAtOnce = 8
const chunkLimitBytes = MiB
/**
 * Ten minutes from begin; neither chunks nor sending extend them.
 */
const lifetimeMs = 600_000

export const incompleteUpload = () => invalidInput('上传文件不完整。')

/** Gathers the window's chunks of a file on the disk and sends it from there, so it is never whole in memory. */
export class StagedUploads {
  private readonly uploads = new Map<string, StagedUpload>()
  private readonly timers = new Timers()

  constructor(private readonly dependencies: StagedUploadsDependencies) {}

  get active(): boolean {
    return [...this.uploads.values()].some(({ busy }) => busy)
  }

  async begin(announced: AnnouncedUpload, account: TransferAccount): Promise<Answers['begin']> {
    // Idle uploads count too, so an abandoned one holds its place until it expires or is removed.
    if (this.uploads.size >= uploadsAtOnce) {
      throw new DesktopError('RESOURCE_BUSY', '同时最多准备 8 个文件，请等待后重试。')
    }
    // It counts before the first wait, so that many at once can't pass the limit together.
    const upload = this.register(announced, account.revision)
    try {
      await mkdir(this.dependencies.stagingRoot, { recursive: true, mode: 0o700 })
      account.check()
      // The empty file has to exist before the first chunk, because chunks open it without
      // creating it. The flag wx refuses a path that is already taken.
      await writeFile(upload.path, '', { flag: 'wx', mode: 0o600 })
      account.check()
      return { token: upload.token }
    } catch (error) {
      await this.remove(upload)
      throw error
    }
  }

  chunk(token: string, offset: unknown, bytes: unknown, account: TransferAccount): Promise<Answers['chunk']> {
    return this.alone(token, account, async upload => {
      // With MiB + 2 announced and MiB received, the room is the smaller of MiB and 2, so a chunk
      // of 3 bytes is refused.
      const roomBytes = Math.min(chunkLimitBytes, upload.size - upload.received)
      if (!(bytes instanceof Uint8Array) || bytes.length > roomBytes || offset !== upload.received) {
        throw invalidInput('上传分块顺序或大小无效。')
      }
      await writeAt(upload.path, bytes, upload.received)
      // Raised only after the whole chunk is written. If writing fails, the same offset is still
      // expected and a repeated chunk overwrites the partial one.
      upload.received += bytes.length
      account.check()
      return { received: upload.received }
    })
  }

  upload(token: string, account: TransferAccount): Promise<Answers['upload']> {
    // There is one attempt: the file is removed even when it was incomplete or the service failed.
    // A busy or expired token fails earlier and removes nothing.
    return this.alone(token, account, upload => this.send(upload, account).finally(() => this.remove(upload)))
  }

  cancel(token: string, account: TransferAccount): Promise<void> {
    // Doesn't ask for an idle upload, so one that is being sent can be cancelled too.
    return this.remove(this.require(token, account))
  }

  /** Without a revision, all are removed. */
  async removeAllBut(revision?: number): Promise<void> {
    const others = [...this.uploads.values()].filter(upload => upload.revision !== revision)
    await Promise.all(others.map(upload => this.remove(upload)))
  }

  requireIdle(token: string, account: TransferAccount): StagedUpload {
    const upload = this.require(token, account)
    if (upload.busy) throw new DesktopError('RESOURCE_BUSY', '传输正在进行。')
    return upload
  }

  private require(token: string, { revision }: TransferAccount): StagedUpload {
    const upload = this.uploads.get(token)
    // An unknown token has no revision and fails the same comparison as one of another account, so
    // the two look alike to the caller.
    if (upload?.revision !== revision) throw new DesktopError('RESOURCE_EXPIRED', '上传已失效，请重新选择。')
    return upload
  }

  private register(announced: AnnouncedUpload, revision: number): StagedUpload {
    const token = newId()
    const upload: StagedUpload = {
      ...announced,
      token,
      path: join(this.dependencies.stagingRoot, token),
      revision,
      controller: new AbortController(),
      cancelExpiry: this.timers.after(lifetimeMs, () => void this.remove(upload)),
      received: 0,
      busy: false,
    }
    this.uploads.set(token, upload)
    return upload
  }

  private async alone<Result>(
    token: string,
    account: TransferAccount,
    step: (upload: StagedUpload) => Promise<Result>,
  ): Promise<Result> {
    // Nothing is awaited between this check and the mark below, so two requests can't both find
    // the upload idle.
    const upload = this.requireIdle(token, account)
    upload.busy = true
    try {
      return await step(upload)
    } finally {
      upload.busy = false
    }
  }

  private async send(upload: StagedUpload, account: TransferAccount): Promise<Answers['upload']> {
    const { path, name, folderId, controller } = upload
    // An empty file is complete at once, with 0 of 0 bytes and no chunk.
    if (upload.received !== upload.size) throw incompleteUpload()
    // The blob reads from the disk while it is sent, so the file must stay until the request has
    // ended.
    const file = await openAsBlob(path)
    // The request goes out with the token of whoever is signed in now.
    account.check()
    const route = `/v1/assets/upload?scope=library${folderId === null ? '' : `&folder_id=${folderId}`}`
    const reply = await this.dependencies.libraryRequests.assetTransferRequest(route, {
      file,
      name,
      signal: controller.signal,
    })
    // If the account changed during the request, its reply isn't handed to the new one.
    account.check()
    return { reply }
  }

  /**
   * May run more than once for the same upload, for instance when expiry aborts a request whose
   * own end then removes it again. The entry goes before the wait for the disk, so its place is
   * free at once.
   */
  private async remove({ token, path, controller, cancelExpiry }: StagedUpload): Promise<void> {
    controller.abort()
    cancelExpiry()
    this.uploads.delete(token)
    // A file that can't be deleted now goes with its folder at the next start, and mustn't fail a finished upload.
    await rm(path, { force: true }).catch(() => {})
  }
}

async function writeAt(path: string, bytes: Uint8Array, position: number): Promise<void> {
  // The mode r+ doesn't create a file, so a chunk that comes after the removal fails instead of
  // leaving a new one behind.
  const file = await open(path, 'r+')
  try {
    for (let written = 0; written < bytes.length; ) {
      // One write may take only part of the bytes. If 6 of 10 go to position 100, the next round
      // writes the other 4 to position 106.
      const { bytesWritten } = await file.write(bytes, written, bytes.length - written, position + written)
      // Without progress the loop would never end.
      if (bytesWritten === 0) throw new DesktopError('RESOURCE_WRITE', '无法写入上传缓存。')
      written += bytesWritten
    }
  } finally {
    await file.close()
  }
}
