/*
 * Downloads an asset into a file that the user picks, and keeps a record of each running download
 * under its token. The record carries the progress, the account revision it was begun under and
 * the controller that aborts it, so others can look it up or stop it while the bytes arrive.
 * Account and abort signal are checked again around the waits, so a download does not carry on for
 * an account that has changed.
 */
import type { FileHandle } from 'node:fs/promises'
import type { ResourceTransferAnswers } from '../../../common/drive/index.ts'
import { DesktopError, invalidInput, standardError } from '../../../common/errors/index.ts'
import { replaceChosenFile } from '../../../lib/files/replace-chosen-file.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { matches } from '../../../lib/pure/records.ts'
import type { AccountServices } from '../../account/index.ts'
import type { TransferAccount } from './transfer-account.ts'
import { type Asset, proposedFileName, transferLimitBytes } from './transfer-rules.ts'

export interface AssetDownloadsDependencies extends Pick<AccountServices, 'libraryRequests'> {
  /** Returns the path that the user chose, or nothing when they cancelled. */
  save(name: string): Promise<string | undefined>
}

interface ActiveDownload {
  readonly controller: AbortController
  readonly revision: number
  readonly total: number
  received: number
}

const downloadsAtOnce = 4

/** Streams assets into files that the user chooses. */
export class AssetDownloads {
  private readonly downloads = new Map<string, ActiveDownload>()

  constructor(private readonly dependencies: AssetDownloadsDependencies) {}

  get active(): boolean {
    return this.downloads.size > 0
  }

  async download(asset: Asset, given: unknown, account: TransferAccount): Promise<ResourceTransferAnswers['download']> {
    if (asset.sizeBytes > transferLimitBytes) throw new DesktopError('RESOURCE_LIMIT', '下载超过当前 1 GiB 上限。')
    if (this.downloads.size >= downloadsAtOnce) throw new DesktopError('RESOURCE_BUSY', '请等待当前下载完成。')
    const path = await this.dependencies.save(proposedFileName(asset.name))
    // The user may take long to choose. A change of account in that time is an error even if they
    // cancelled.
    account.check()
    if (!path) return { saved: false }

    const token = given ?? newId()
    // A token in use is refused, since a second record would replace the first and leave that
    // download impossible to find or abort. No wait separates this check from adding the record.
    if (!matches(token, /^[0-9a-f-]{36}$/) || this.downloads.has(token)) throw invalidInput('下载标识无效。')
    const controller = new AbortController()
    const download = { controller, revision: account.revision, total: asset.sizeBytes, received: 0 }
    const check = () => {
      account.check()
      controller.signal.throwIfAborted()
    }
    this.downloads.set(token, download)
    try {
      await replaceChosenFile(path, {
        prefix: '.vrd-download-',
        check,
        write: file => this.fill(file, asset, download, check),
      })
      return { saved: true }
    } finally {
      // If writing failed while the request was still running, this ends the request. After a
      // finished download it has nothing left to stop.
      controller.abort()
      this.downloads.delete(token)
    }
  }

  find(token: string, { revision }: TransferAccount): ActiveDownload | undefined {
    const download = this.downloads.get(token)
    // A token from before a change of account gives an error, while an unknown or finished one
    // gives nothing.
    if (download && download.revision !== revision) throw standardError('SESSION_CHANGED')
    return download
  }

  /** Without a revision, all are aborted. */
  abortAllBut(revision?: number): void {
    for (const download of this.downloads.values()) {
      if (download.revision !== revision) download.controller.abort()
    }
  }

  private async fill(file: FileHandle, { id }: Asset, download: ActiveDownload, check: () => void): Promise<void> {
    // Opening the file was a wait, and the request goes out with the token of whoever is signed in now.
    check()
    const { status } = await this.dependencies.libraryRequests.assetTransferRequest(`/v1/assets/${id}/content`, {
      signal: download.controller.signal,
      async consume(piece) {
        // Checked for each piece, so that an abort or a change of account stops the writing at the
        // next one.
        check()
        await file.appendFile(piece)
        // Counted only after the piece was written, so the progress never runs ahead of the file.
        download.received += piece.length
      },
    })
    // Throwing here makes the write fail, so the download is not reported as saved.
    if (status !== 200) throw new DesktopError('RESOURCE_DOWNLOAD', '下载失败，原文件未修改。')
  }
}
