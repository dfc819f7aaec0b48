/*
 * Starts, lists and cancels sandbox jobs, and moves their inputs and results. Paths that callers
 * supply go through `ask`, which holds them against a list of routes and maps refused statuses;
 * the methods that build their own path check their arguments and go to `send` directly. Both
 * roads meet in `send`, which takes the fence, requires the session and adds the API prefix. A 401
 * ends the session on the first road, whereas on the second the reader reports it as an ordinary
 * failure.
 */
import { createHash } from 'node:crypto'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { isIntegerBetween, isTextBetween, matches } from '../../../lib/pure/records.ts'
import { GiB, MiB } from '../../../lib/pure/sizes.ts'
import { hasRoute, pattern, type Routes } from '../allow-list/path-patterns.ts'
import { collaborationAccept } from '../business/business-wire.ts'
import { type ChunkConsumer, parseJsonBytes, type Refusal, type ServiceAnswer } from '../http/service-answer.ts'
import type { AnswerReader, ServiceCall } from '../http/service-connection.ts'
import { uploadTimeoutMs } from '../http/upload-timeout.ts'
import type { AccountClient } from '../session/account-client.ts'
import { sessionTexts } from '../session/session-texts.ts'
import { fileForm } from './library-requests.ts'

const requestTimeoutMs = 20_000
const inputTimeoutMs = 120_000
const downloadTimeoutMs = 300_000
const inputLimitBytes = 100 * MiB
const uploadAnswerLimitCharacters = 4 * MiB

const unrecognised: Refusal = ['SANDBOX_CONTRACT', '沙盒响应无法识别。']
const tooLarge: Refusal = ['SANDBOX_LIMIT', '沙盒内容超过本版读取限制。']

const jobIdForm = pattern('{id128}')
/**
 * An artifact id may have a part after a colon, of up to 32 word characters or hyphens, as in
 * `result:log`.
 */
const artifactIdForm = pattern('{id128}(:[\\w-]{1,32})?')
/**
 * Callers hand in finished paths, so the colon may stand plain or encoded as %3A.
 */
const artifactContent = '/sandbox/jobs/{id128}/artifacts/{id128}((:|%3A)[\\w-]{1,32})?/content'
const rawRoutes: Routes = { GET: pattern(artifactContent) }
/**
 * The query is part of each pattern, so its parameters must come in exactly this order. Asset
 * pages run from 1 to 9999.
 */
const sandboxRoutes: Routes = {
  GET: pattern(
    '/projects',
    '/sandbox/apps(/{id128})?',
    '/sandbox/jobs\\?project_id={id128}',
    '/sandbox/jobs/{id128}/(inputs|artifacts)',
    artifactContent,
    '/assets\\?scope=(library|knowledge|database)&page=[1-9][0-9]{0,3}&page_size=100&status=active(&flat=1)?',
  ),
  POST: pattern('/sandbox/jobs(/{id128}/cancel)?', '/assets/{n}/bind'),
}

/** The jobs of the cloud sandbox, with their inputs and results. */
export class SandboxRequests {
  constructor(private readonly account: AccountClient) {}

  sandboxRequest(path: string, method: 'GET' | 'POST' = 'GET', body: object = {}): Promise<unknown> {
    // A GET drops the body, even when the caller passed one.
    return this.ask(sandboxRoutes, path, method === 'POST' ? { method, json: body } : { method }, answer => {
      // The content type is tested before the body is read, so an HTML page is refused even if its
      // text would parse as JSON.
      if (!answer.isJson) throw new DesktopError(...unrecognised)
      return answer.json({ limitBytes: 4 * MiB, tooLarge }, unrecognised)
    })
  }

  /** The content of an artifact that is small enough to preview. */
  sandboxRawRequest(path: string): Promise<Uint8Array> {
    return this.ask(rawRoutes, path, { method: 'GET' }, answer => answer.bytes({ limitBytes: 20 * MiB, tooLarge }))
  }

  async sandboxAssetFingerprint(assetId: number): Promise<{ size: number; sha256: string }> {
    if (!isIntegerBetween(assetId, 1)) throw invalidInput('无效资源。')
    return this.send(`/assets/${assetId}/content`, { timeoutMs: inputTimeoutMs }, fingerprint)
  }

  async sandboxUpload(name: string, bytes: Uint8Array): Promise<unknown> {
    // Exactly 100 MiB still passes. The test precedes the form, so that an oversized file isn't
    // copied into a Blob first.
    if (bytes.length > inputLimitBytes || !isTextBetween(name, 1, 500)) {
      throw new DesktopError('SANDBOX_LIMIT', '上传上限为 100 MiB。')
    }
    const call = { body: fileForm(new Blob([bytes]), name), timeoutMs: uploadTimeoutMs(bytes.length, inputTimeoutMs) }
    return this.send('/assets/upload?scope=library', call, readUploadAnswer)
  }

  /** `check` is asked before every step, and stops the download by throwing. Returns the number of bytes. */
  async sandboxDownload(jobId: string, artifactId: string, consume: ChunkConsumer, check: () => void): Promise<number> {
    // The job id goes into the path unencoded, so this test is what keeps a value such as `..`
    // from changing the route. The artifact id is encoded as well, for its colon.
    if (!matches(jobId, jobIdForm) || !matches(artifactId, artifactIdForm)) throw invalidInput('无效产物。')
    const path = `/sandbox/jobs/${jobId}/artifacts/${encodeURIComponent(artifactId)}/content`
    return this.send(path, { timeoutMs: downloadTimeoutMs, check }, answer => {
      if (!answer.ok || !answer.hasBody) throw new DesktopError('SANDBOX_DOWNLOAD', '产物暂不可下载。')
      const limit = { limitBytes: GiB, tooLarge: ['SANDBOX_LIMIT', '下载上限为 1 GiB。'] } as const
      // The stream is measured too: a body of five bytes that announced six fails instead of
      // counting as a finished download.
      return answer.streamTo(consume, limit, ['SANDBOX_DOWNLOAD', '下载长度不一致，未保存结果。'])
    })
  }

  private async ask<T>(
    routes: Routes,
    path: string,
    call: { method: 'GET' | 'POST'; json?: object },
    read: AnswerReader<T>,
  ): Promise<T> {
    if (!hasRoute(routes, call.method, path)) throw invalidInput('无效的沙盒请求。')
    const readAccepted = (answer: ServiceAnswer) => {
      // A 401 has to be taken out first, because `refusalOf` would make it a plain rejection and
      // the session would live on.
      if (answer.status === 401) return this.account.endInvalidSession()
      if (!answer.ok) throw refusalOf(answer.status)
      if (!answer.hasBody) throw new DesktopError(...unrecognised)
      return read(answer)
    }
    const timed = { ...call, headers: collaborationAccept, timeoutMs: requestTimeoutMs }
    return this.send(path, timed, readAccepted, sessionTexts.changedTryAgain)
  }

  private async send<T>(path: string, call: ServiceCall, read: AnswerReader<T>, changedText?: string): Promise<T> {
    // Taken before the await, so that a change of account during the session check doesn't go
    // unnoticed.
    const fence = this.account.fence(changedText)
    await this.account.requireSession()
    return this.account.send(fence, `/api/v1${path}`, call, read)
  }
}

/**
 * The code follows the class of the status and the text follows the status itself: 402 is rejected
 * with the general text, 404 is rejected as missing or forbidden, and 503 is unavailable with the
 * general text.
 */
function refusalOf(status: number): DesktopError {
  return new DesktopError(
    status >= 400 && status < 500 ? 'SANDBOX_REJECTED' : 'SANDBOX_UNAVAILABLE',
    status === 403 || status === 404
      ? '沙盒内容不存在或没有访问权限。'
      : '沙盒请求未成功，请核对输入、余额或服务状态。',
  )
}

/**
 * Hashes the content chunk by chunk, so that a file of up to 100 MiB never has to be in memory
 * whole. The size is counted from the bytes received, not taken from a header.
 */
async function fingerprint(answer: ServiceAnswer): Promise<{ size: number; sha256: string }> {
  if (!answer.ok || !answer.hasBody) throw new DesktopError('SANDBOX_INPUT', '输入文件暂不可读取。')
  const limit = { limitBytes: inputLimitBytes, tooLarge: ['SANDBOX_LIMIT', '输入校验上限为 100 MiB。'] } as const
  const hash = createHash('sha256')
  let size = 0
  for await (const chunk of answer.chunks(limit)) {
    hash.update(chunk)
    size += chunk.byteLength
  }
  return { size, sha256: hash.digest('hex') }
}

async function readUploadAnswer(answer: ServiceAnswer): Promise<unknown> {
  if (!answer.ok) throw new DesktopError('SANDBOX_UPLOAD', '上传失败，请核对文件格式、容量与登录状态。')
  const tooLong: Refusal = ['SANDBOX_LIMIT', '上传响应过大。']
  // The limit counts characters, and none of them takes more than three bytes.
  const bytes = await answer.bytes({ limitBytes: 3 * uploadAnswerLimitCharacters, tooLarge: tooLong })
  // The byte limit of 12 MiB lets five million ASCII characters through, which this test then
  // stops. Characters of four bytes fit the same reckoning, since `length` counts them as two.
  if (new TextDecoder().decode(bytes).length > uploadAnswerLimitCharacters) throw new DesktopError(...tooLong)
  const value = parseJsonBytes(bytes)
  if (value === undefined) throw new DesktopError(...unrecognised)
  return value
}
