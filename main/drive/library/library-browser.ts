/*
 * Fetches the items and folders of a library folder and remembers the items together with the
 * account they were listed for. A preview looks its id up in that memory, so list must succeed
 * under the same account first. Both methods compare the account key before and after their waits,
 * and fail with SESSION_CHANGED if it has moved on.
 */
import type { LibraryItem, LibraryListing } from '../../../common/drive/index.ts'
import { DesktopError, standardError } from '../../../common/errors/index.ts'
import type { PreviewFile } from '../../../common/files/index.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import type { AccountServices } from '../../account/index.ts'
import { buildStrictPreviewFile } from '../../files/index.ts'
import { readFolders, readItems } from './read-listing.ts'

type LibraryBrowserDependencies = Pick<AccountServices, 'account' | 'libraryRequests'>

const previewLimitBytes = 20 * MiB
const syncMessage = '与 VL 网页共用资源库。当前可浏览和预览文件，双向同步将在后续版本开放。'

/** Lists a folder of the resource library, and previews only what its last listing has shown. */
export class LibraryBrowser {
  /** The account key of the last listing. */
  private owner = ''
  /**
   * By asset id, so an asset that is placed twice has one entry. It is empty until a listing
   * succeeds, and then every preview is refused.
   */
  private visible = new Map<unknown, LibraryItem>()

  constructor(private readonly dependencies: LibraryBrowserDependencies) {}

  async list(folderId: unknown = null): Promise<LibraryListing> {
    const { account, libraryRequests } = this.dependencies
    if (folderId !== null && !isIntegerBetween(folderId, 1))
      throw new DesktopError('INVALID_FOLDER', '请选择资源库目录。')
    const accountKey = account.accountKey()
    const ask = (query: string) => libraryRequests.libraryRequest(query)
    const items = await readItems(ask, folderId)
    const folders = await readFolders(ask)
    if (account.accountKey() !== accountKey) throw standardError('SESSION_CHANGED')
    // Set together with no wait between, and only after all reads have succeeded, so a failed
    // listing leaves the previous pair whole.
    this.owner = accountKey
    this.visible = new Map(items.map(item => [item.id, item]))
    return { folderId, folders, items, syncAvailable: false, syncMessage }
  }

  async preview(id: unknown): Promise<PreviewFile> {
    const { account, libraryRequests } = this.dependencies
    const accountKey = account.accountKey()
    const item = this.owner === accountKey && this.visible.get(id)
    if (!item) throw new DesktopError('INVALID_RESOURCE', '请从当前资源库列表选择文件。')
    // Judged by the listed size, so a file that is too large is never fetched; exactly 20 MiB
    // passes.
    if (item.size > previewLimitBytes) throw new DesktopError('PREVIEW_LIMIT', '资源预览最多支持 20 MiB。')
    const bytes = await libraryRequests.libraryContent(item.id)
    // The account, or the listing's owner, may have changed during the download, and these bytes
    // belong to the earlier one.
    if (this.owner !== accountKey || account.accountKey() !== accountKey) throw standardError('SESSION_CHANGED')
    return buildStrictPreviewFile(item.name, bytes, `resource-${item.id}`)
  }
}
