/*
 * Answers the window's requests about library files: citations, previews and PDF conversion here,
 * downloads and staged uploads through two helpers. Each request is first tied to the account
 * revision it names, and the resulting account is handed down so that every step can check it
 * again after a wait. Requests for an asset read its record first, so name and size come from the
 * service and not from the window. When the account changes or the app quits, guard and dispose
 * end what is still running.
 */
import type { ByKind } from '../../../common/bridge/index.ts'
import type { ResourceTransferAnswers as Answers } from '../../../common/drive/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { replaceChosenFile } from '../../../lib/files/replace-chosen-file.ts'
import { isIntegerBetween, isRecord } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { type AccountServices, parseJsonBytes } from '../../account/index.ts'
import { answerByKind } from '../../core/index.ts'
import { AssetDownloads, type AssetDownloadsDependencies } from './asset-downloads.ts'
import { incompleteUpload, StagedUploads, type StagedUploadsDependencies } from './staged-uploads.ts'
import { type TransferAccount, transferAccount } from './transfer-account.ts'
import { type Asset, checkedAsset, checkedCitation, checkedUpload, isOfficeFileName } from './transfer-rules.ts'

export interface LibraryTransfersDependencies
  extends AssetDownloadsDependencies,
    StagedUploadsDependencies,
    Pick<AccountServices, 'account' | 'businessRequests'> {
  /** Asks whether a large file is to be opened all the same. */
  confirm(name: string, sizeBytes: number): Promise<boolean>
  /** Converts to PDF. */
  office(name: string, bytes: Uint8Array): Promise<Uint8Array>
}

/**
 * Up to this size a preview opens without a question; from there to the limit below the user
 * decides.
 */
const unaskedPreviewBytes = 20 * MiB
const previewLimitBytes = 128 * MiB

/** The file work of the resource library. */
export class LibraryTransfers {
  private readonly downloads: AssetDownloads
  private readonly uploads: StagedUploads

  constructor(private readonly dependencies: LibraryTransfersDependencies) {
    this.downloads = new AssetDownloads(dependencies)
    this.uploads = new StagedUploads(dependencies)
  }

  /**
   * Staged uploads that merely wait for their next chunk don't count.
   */
  get active(): boolean {
    return this.downloads.active || this.uploads.active
  }

  async action(request: unknown): Promise<ByKind<Answers>> {
    if (!isRecord(request)) throw invalidInput('资源传输无效。')
    const { downloads, uploads } = this
    const account = transferAccount(this.dependencies.account, request.revision)
    return answerByKind<Answers>(
      request,
      {
        citation: () => this.exportCitation(checkedCitation(request), account),
        // A download's token is passed on unchecked here because it may be left out; without one
        // the download can't be followed or cancelled by token.
        download: async ({ id, token }) => downloads.download(await this.readAsset(id, account), token, account),
        preview: async ({ id }) => this.allowPreview(await this.readAsset(id, account), account),
        office: async ({ id }) => this.convert(await this.readAsset(id, account), account),
        begin: () => uploads.begin(checkedUpload(request), account),
        chunk: ({ offset, bytes }) => uploads.chunk(tokenOf(request), offset, bytes, account),
        upload: () => uploads.upload(tokenOf(request), account),
        cancel: () => this.cancel(tokenOf(request), account),
        progress: () => {
          // A token without a running download gives zeros instead of an error, so asking just
          // after the end is harmless. The entry also holds its abort controller, so only the two
          // counts are picked out.
          const { received = 0, total = 0 } = downloads.find(tokenOf(request), account) ?? {}
          return { received, total }
        },
      },
      () => {
        // An expired or busy token fails with its own error first, before the upload is called
        // incomplete.
        uploads.requireIdle(tokenOf(request), account)
        return incompleteUpload()
      },
    )
  }

  /** Ends what belongs to an earlier account. */
  guard(): Promise<void> {
    const { generation } = this.dependencies.account
    this.downloads.abortAllBut(generation)
    return this.uploads.removeAllBut(generation)
  }

  /**
   * Without a generation no upload is spared, not even those of the current account.
   */
  dispose(): Promise<void> {
    this.downloads.abortAllBut()
    return this.uploads.removeAllBut()
  }

  private async exportCitation({ name, text }: { name: string; text: string }, { check }: TransferAccount) {
    const path = await this.dependencies.save(name)
    // Comes before the look at the path, so a change of account is reported even if the dialog was
    // cancelled.
    check()
    if (!path) return { saved: false }
    await replaceChosenFile(path, { prefix: '.vrd-citation-', check, write: file => file.writeFile(text) })
    return { saved: true }
  }

  private async allowPreview({ name, sizeBytes }: Asset, account: TransferAccount): Promise<Answers['preview']> {
    requirePreviewSize(sizeBytes, '此文件超过应用内预览的 128 MiB 上限，请下载后打开。')
    // A file of 20 MiB is allowed at once, one of 21 MiB only if confirm says so, and one above
    // 128 MiB has already failed.
    const allowed = sizeBytes <= unaskedPreviewBytes || (await this.dependencies.confirm(name, sizeBytes))
    account.check()
    return { allowed }
  }

  private async convert({ id, name, sizeBytes }: Asset, account: TransferAccount): Promise<Answers['office']> {
    // Name and size are judged before the content is fetched, so a refusal costs no download.
    if (!isOfficeFileName(name)) throw new DesktopError('PREVIEW_FORMAT', '此文件不支持本地 Office 预览。')
    requirePreviewSize(sizeBytes, '此文件超过 128 MiB，请下载后打开。')
    const content = await this.read(`/v1/assets/${id}/content`, '原文件不可读取。', account)
    const pdf = await this.dependencies.office(name, content)
    account.check()
    // A PDF can be larger than the file it came from, so the result has to meet the limit too.
    requirePreviewSize(pdf.length, '转换结果超过 128 MiB，请下载后打开。')
    return { pdf }
  }

  /**
   * A token may name a download or an upload. One that is neither ends in the upload's
   * RESOURCE_EXPIRED error.
   */
  private async cancel(token: string, account: TransferAccount): Promise<Answers['cancel']> {
    const download = this.downloads.find(token, account)
    if (download) download.controller.abort()
    else await this.uploads.cancel(token, account)
    return {}
  }

  private async readAsset(id: unknown, account: TransferAccount): Promise<Asset> {
    // The id becomes part of the request path, so only whole numbers from 1 up go further.
    if (!isIntegerBetween(id, 1)) throw invalidInput('资源无效。')
    const record = await this.read(`/v1/assets/${id}`, '资源不存在或无权限。', account)
    return checkedAsset(id, parseJsonBytes(record))
  }

  private async read(path: string, refusal: string, { revision, check }: TransferAccount): Promise<Uint8Array> {
    const { status, bytes } = await this.dependencies.businessRequests.businessRequest({
      method: 'GET',
      path,
      revision,
    })
    // Comes before the status, because after a change of account a refusal would say nothing about
    // the asset.
    check()
    if (status !== 200) throw new DesktopError('RESOURCE_UNAVAILABLE', refusal)
    return bytes
  }
}

function tokenOf({ token }: Record<string, unknown>): string {
  if (typeof token !== 'string') throw invalidInput('传输标识无效。')
  return token
}

/**
 * The limit itself passes: 128 MiB is accepted, one byte more is not.
 */
function requirePreviewSize(sizeBytes: number, refusal: string): void {
  if (sizeBytes > previewLimitBytes) throw new DesktopError('PREVIEW_LIMIT', refusal)
}
