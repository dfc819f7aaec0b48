/*
 * Fetches listings and previews of the resource library and moves whole files in and out of it.
 * Each method checks its input, takes a fence for the session and sends through the account client
 * with a timeout and a reader for the answer. Listings and previews turn a bad status into an
 * error, whereas transfers hand the status back for the caller to judge. All readers put a limit
 * on the bytes they accept.
 */
import type { BusinessReply } from '../../../common/account/index.ts'
import { DesktopError, invalidInput, standardError } from '../../../common/errors/index.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'
import { GiB, MiB } from '../../../lib/pure/sizes.ts'
import { pattern } from '../allow-list/path-patterns.ts'
import type { ChunkConsumer, Refusal, ServiceAnswer } from '../http/service-answer.ts'
import { uploadTimeoutMs } from '../http/upload-timeout.ts'
import type { AccountClient } from '../session/account-client.ts'
import { authErrorMessages } from '../session/auth-errors.ts'
import { sessionTexts } from '../session/session-texts.ts'

interface AssetTransfer {
  signal: AbortSignal
  /** With a file the request is an upload. */
  file?: Blob
  /**
   * Used only with a file; without it the upload is named "blob".
   */
  name?: string
  /** Takes a successful download chunk by chunk, in place of the reply's bytes. */
  consume?: ChunkConsumer
}

type AssetReply = Pick<BusinessReply, 'status' | 'contentType' | 'bytes'>

const listingTimeoutMs = 20_000
const previewTimeoutMs = 30_000
const transferTimeoutMs = 300_000
const previewLimitBytes = 20 * MiB
const transferPaths = pattern('/v1/assets/{n}/content', '/v1/assets/upload\\?scope=library(&folder_id={n})?')

/** Listings, previews and transfers of the resource library. */
export class LibraryRequests {
  constructor(private readonly account: AccountClient) {}

  async libraryRequest(query: string): Promise<unknown> {
    // The text must begin with "?" or "/folders?", so it can only add a query to the listing or
    // its folders: "?page=2" passes, "/12/content" doesn't.
    if (!/^(?:\/folders)?\?/.test(query)) throw invalidInput('无效的资源库请求。')
    const fence = this.account.fence(sessionTexts.changedTryAgain)
    await this.account.requireSession()
    return this.account.send(fence, `/api/v1/assets${query}`, { timeoutMs: listingTimeoutMs }, readListing)
  }

  async libraryContent(assetId: number): Promise<Uint8Array> {
    // The id goes straight into the path, so it must be a whole number from 1 up. Zero, fractions
    // and NaN are refused.
    if (!isIntegerBetween(assetId, 1)) throw invalidInput('无效的资源。')
    // The fence comes before the wait for the session, so a change of account during that wait
    // doesn't go unnoticed.
    const fence = this.account.fence()
    await this.account.requireSession()
    return this.account.send(fence, `/api/v1/assets/${assetId}/content`, { timeoutMs: previewTimeoutMs }, readPreview)
  }

  /** Answers whatever the status, but for 401, which signs the user out. */
  async assetTransferRequest(path: string, { signal, file, name, consume }: AssetTransfer): Promise<AssetReply> {
    const { account } = this
    if (!transferPaths.test(path)) throw invalidInput('无效资源传输。')
    // Doesn't wait for a session as the other two methods do: whoever isn't signed in at this
    // moment is refused at once.
    if (account.signedInRevision === undefined) throw standardError('LOGIN_REQUIRED')
    // The time allowed takes the size of the upload into account. A download counts as size 0,
    // since nothing is sent.
    const timeoutMs = uploadTimeoutMs(file?.size ?? 0, transferTimeoutMs)
    // An empty file still makes an upload, since a Blob is truthy whatever its size. Without a
    // file the body stays undefined.
    const call = { body: file && fileForm(file, name ?? 'blob'), timeoutMs, signals: [signal] }
    return account.send(account.fence(), `/api${path}`, call, answer =>
      answer.status === 401 ? account.endInvalidSession() : readTransfer(answer, consume),
    )
  }
}

export function fileForm(file: Blob, name: string): FormData {
  const form = new FormData()
  form.append('file', file, name)
  return form
}

function readListing(answer: ServiceAnswer): Promise<unknown> {
  const unrecognised: Refusal = ['LIBRARY_CONTRACT', '资源库返回了无法识别的响应。']
  // Shows the text for an invalid session but leaves the session as it is. Of the requests here,
  // only a transfer ends it on a 401.
  if (answer.status === 401) throw new DesktopError('LIBRARY_UNAVAILABLE', authErrorMessages.SESSION_INVALID)
  if (!answer.ok) throw new DesktopError('LIBRARY_UNAVAILABLE', '资源库暂不可用，请稍后刷新。')
  if (!answer.isJson) throw new DesktopError(...unrecognised)
  return answer.json({ limitBytes: 8 * MiB, tooLarge: ['LIBRARY_LIMIT', '资源库响应超过当前限制。'] }, unrecognised)
}

function readPreview(answer: ServiceAnswer): Promise<Uint8Array> {
  if (!answer.ok || !answer.hasBody) {
    throw new DesktopError('LIBRARY_UNAVAILABLE', '资源不可读取，可能已移动、删除或权限变化。')
  }
  // Refuses an oversized preview by its declared length, before any of it is read. A missing
  // length counts as 0 and passes on to the limit below.
  if ((answer.declaredBytes ?? 0) > previewLimitBytes) {
    throw new DesktopError('PREVIEW_LIMIT', '资源预览最多支持 20 MiB。')
  }
  // The limit is needed again while reading, because the length may not have been declared or may
  // be wrong.
  return answer.bytes({ limitBytes: previewLimitBytes, tooLarge: ['PREVIEW_LIMIT', '资源超过预览大小限制。'] })
}

async function readTransfer(answer: ServiceAnswer, consume: ChunkConsumer | undefined): Promise<AssetReply> {
  const { status, contentType } = answer
  const tooLarge: Refusal = ['RESOURCE_LIMIT', '资源传输超过大小限制。']
  // A failed download is read as bytes even when there is a consumer, so an error page never ends
  // up in the user's file. A 404 thus gives its status and body, and the consumer is not called.
  if (!answer.ok || !consume) {
    return { status, contentType, bytes: await answer.bytes({ limitBytes: 8 * MiB, tooLarge }) }
  }
  await answer.streamTo(consume, { limitBytes: GiB, tooLarge }, ['RESOURCE_TRANSFER', '下载不完整。'])
  // Empty because the consumer already has the content. The caller learns only the status and type
  // from this reply.
  return { status, contentType, bytes: new Uint8Array() }
}
